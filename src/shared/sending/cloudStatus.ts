/** By which reason the cloud's status for a letter that it did not send is known, and the way back. */
const REASONS: Partial<Record<number, string>> = {
  400: 'invalid_request',
  401: 'unauthorized',
  403: 'forbidden',
  404: 'account_not_found',
  409: 'conflict',
  503: 'send_disabled',
};

export const reasonForSendStatus = (status: number): string => REASONS[status] ?? `http_${status}`;

export function statusOfSendReason(reason: unknown): number | undefined {
  const status = Object.keys(REASONS).find((known) => REASONS[Number(known)] === reason);
  return status === undefined ? undefined : Number(status);
}
