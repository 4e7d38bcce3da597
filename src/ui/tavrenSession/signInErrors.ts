/** What the user reads when signing in to Tavren did not work. */

const UNREACHABLE = 'Tavren cloud unreachable. Try again when it is back.';
const SERVER_ERROR = 'Tavren had a server error. Please try again.';
const NOT_SAVED = 'This device cannot securely save the sign-in. Try again when device storage is available.';
const INVALID = 'Tavren returned an invalid sign-in response. Please try again.';

/** The first that fits. */
const SENTENCES: [reason: RegExp, sentence: string][] = [
  [/^invalid_credentials$/, "Couldn't sign in. Check your email and password and try again."],
  [/^expired_token$/, 'This sign-in code expired. Try again to get a new code.'],
  [/^access_denied$/, 'Sign-in was denied in your browser. Try again when you are ready.'],
  [/^(?:network_exhausted$|network:|connect_failed$|unreachable$)/, UNREACHABLE],
  [/^(?:server_error|(?:server_error_|http_)5\d\d)$/, SERVER_ERROR],
  [/^browser_open_failed$/, "Couldn't open your browser. Try again or use password sign-in."],
  [/^store_(?:unavailable|refused)$/, NOT_SAVED],
  [/^(?:bad_response|invalid_grant|no_jwt)$/, INVALID],
];

/**
 * Trims the reason and takes the sentence of the first pattern that matches. The patterns are
 * anchored, so a near miss falls through: "http_503" is a server error, but "http_5031" has a
 * digit too many and gets the general sentence.
 */
export function tavrenSignInErrorCopy(reason: string): string {
  const found = SENTENCES.find(([pattern]) => pattern.test(reason.trim()));
  // A code without a pattern ends here, such as the "unanswered" that the session reports when a
  // call to the bridge rejects. The raw code is never put into the sentence.
  return found?.[1] ?? "Couldn't sign in. Please try again.";
}
