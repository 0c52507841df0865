/** The agent view gave no picture, not even after it was rebuilt. */
export class BrowserNotPaintingError extends Error {
  constructor(detail: string) {
    super(`In-app browser is not rendering (${detail}). Restart Tarvo AI if this persists.`);
    this.name = 'BrowserNotPaintingError';
  }
}
