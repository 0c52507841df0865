// The sender of all e-mails in the tests.

export const MAILBOX = { fromName: 'Ada', fromEmail: 'ada@shop.example', physicalAddress: '1 Main Street' };
