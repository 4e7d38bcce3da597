/** What the Tavren cloud is answered when it has asked for a tool. */
import type { MailToolResult } from './toolRequest.ts';

export type SurfaceToolResultBody = MailToolResult;

export const surfaceToolResultBody = (
  result: Omit<MailToolResult, 'tool_use_id' | 'output'> & Partial<MailToolResult>,
): SurfaceToolResultBody => ({
  request_id: result.request_id,
  correlation_id: result.correlation_id,
  tool_use_id: result.tool_use_id ?? '',
  tool: result.tool,
  success: result.success,
  output: result.output ?? '',
  ...(result.error && { error: result.error }),
});
