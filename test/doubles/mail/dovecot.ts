// The configuration of Dovecot for one test. It needs no more rights than the test itself.

import { execFileSync } from 'node:child_process';
import { userInfo } from 'node:os';
import type { MailboxOwner } from './mailboxes.ts';

const SPECIAL_FOLDERS = ['Sent', 'Drafts', 'Trash', 'Junk'];

export interface DovecotOptions {
  folder: string;
  /** The folder with all mailboxes. */
  homes: string;
  owner: MailboxOwner;
  password: string;
  ports: Record<'smtps' | 'smtp' | 'imaps' | 'imap', number>;
  /** The port to which sent e-mails are passed on. */
  relayPort: number;
}

export function dovecotSettings({
  folder,
  homes,
  owner,
  password,
  ports,
  relayPort,
}: DovecotOptions): string {
  const isRoot = owner.uid !== undefined;
  const me = userInfo();
  // Dovecot accepts a group only by its name.
  const group = execFileSync('id', ['-gn'], { encoding: 'utf8' }).trim();
  const own = `
default_internal_user = ${me.username}
default_login_user = ${me.username}
default_internal_group = ${group}
`;
  const listener = (name: string, port: number, isEncrypted: boolean) => `
  inet_listener ${name} {
    address = 127.0.0.1
    port = ${port}
    ssl = ${isEncrypted ? 'yes' : 'no'}
  }`;
  return `
base_dir = ${folder}/run
state_dir = ${folder}/state
log_path = ${folder}/log
${isRoot ? '' : own}
protocols = imap submission
listen = 127.0.0.1

ssl = required
ssl_cert = <${folder}/certificate.pem
ssl_key = <${folder}/key.pem
ssl_min_protocol = TLSv1.2

auth_mechanisms = plain login
auth_failure_delay = 0
passdb {
  driver = static
  args = password=${password}
}
userdb {
  driver = static
  args = uid=${owner.uid ?? me.uid} gid=${owner.gid ?? me.gid} home=${homes}/%Lu allow_all_users=yes
}
first_valid_uid = 1
mail_location = maildir:~/Maildir
namespace inbox {
  inbox = yes
  separator = /${SPECIAL_FOLDERS.map(
    (name) => `
  mailbox ${name} {
    auto = create
    special_use = \\${name}
  }`,
  ).join('')}
}

submission_relay_host = 127.0.0.1
submission_relay_port = ${relayPort}
submission_relay_ssl = no

service imap-login {
  chroot =${listener('imap', ports.imap, false)}${listener('imaps', ports.imaps, true)}
}
service submission-login {
  chroot =${listener('submission', ports.smtp, false)}${listener('submissions', ports.smtps, true)}
}
service anvil {
  chroot =
  # Who mistyped a password would wait longer for each next login.
  unix_listener anvil-auth-penalty {
    mode = 0
  }
}
service stats {
  chroot =
}
`;
}
