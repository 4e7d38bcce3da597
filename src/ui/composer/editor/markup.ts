/** Markup without a window: in it no picture is asked for and nothing runs. */

/** Styles in front would be left behind in the head. */
export const inertBody = (html: string): HTMLElement =>
  new DOMParser().parseFromString(`<body>${html}`, 'text/html').body;
