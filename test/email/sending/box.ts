/** A keychain that anybody can open. */
export const box = {
  available: true,
  seal: (text: string) => Buffer.from(`sealed ${text}`).toString('base64'),
  open(sealed: string) {
    const text = Buffer.from(sealed, 'base64').toString();
    return text.startsWith('sealed ') ? text.slice(7) : null;
  },
};
