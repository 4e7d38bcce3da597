/** Pictures of the window that a program has asked for. They show mail, and go with it. */
export const SCREENSHOTS_FOLDER = 'diag-screenshots';
