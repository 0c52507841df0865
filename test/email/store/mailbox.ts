// Whom the e-mails of the tests come from.

export const MAILBOX = { fromName: 'Ada', fromEmail: 'ada@shop.example', physicalAddress: '1 Main Street' };
