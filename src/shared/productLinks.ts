/** Where the product lives on the web. Every host of our own stands here and nowhere else in the program. */

const WEBSITE = 'https://tavren.example';
const WEB_APPLICATION = 'https://app.tavren.example';

export const DEFAULT_CLOUD_API_URL = 'https://api.tavren.example';

export const PRODUCT_LINKS = Object.freeze({
  website: `${WEBSITE}/`,
  signup: `${WEB_APPLICATION}/signup`,
  support: `${WEBSITE}/help`,
  privacy: `${WEBSITE}/privacy`,
  terms: `${WEBSITE}/terms`,
});

export const RELEASE_NOTES_URL = `${WEBSITE}/releases`;

/** Where the user may be sent to approve another device. */
export const LINK_APPROVAL_ORIGINS: readonly string[] = [WEBSITE, WEB_APPLICATION];
