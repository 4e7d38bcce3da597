const ADDRESS = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

/** Whether a text has the form of a mail address. Only its server knows whether there is one. */
export const isMailboxAddress = (text: string) => ADDRESS.test(text);
