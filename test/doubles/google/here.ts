// For starting the whole application with a mailbox at the stand-in for Google, whose addresses are in
// `TARVO_TEST_GOOGLE`: `node --import ./test/doubles/google/here.ts src/shell/main.ts`.

const here = process.env.TARVO_TEST_GOOGLE ?? '';
const elsewhere = globalThis.fetch;

globalThis.fetch = (address, options) => {
  const url = String(address instanceof Request ? address.url : address);
  return elsewhere(
    url.replace(/^https:\/\/(?:accounts\.google|oauth2\.googleapis|gmail\.googleapis)\.com/, here),
    options,
  );
};
