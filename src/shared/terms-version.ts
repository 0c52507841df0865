/** The terms of use as the pages show them. A new version is accepted anew. */
export const TERMS_VERSION = '2026-07-14';
