/** Version of the terms of use that the pages show. Users have to accept each new version. */
export const TERMS_VERSION = '2026-07-14';
