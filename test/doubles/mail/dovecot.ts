// The configuration of Dovecot for one test. It needs no more rights than the test itself.

import { execFileSync } from 'node:child_process';
import { userInfo } from 'node:os';
import type { MailboxOwner } from './mailboxes.ts';

/**
 * Each name serves twice, as the folder's name and, after a backslash, as its IMAP special-use
 * flag, such as `\Sent`. A name that is no such flag would not work here.
 */
const SPECIAL_FOLDERS = ['Sent', 'Drafts', 'Trash', 'Junk'];

export interface DovecotOptions {
  /**
   * Must already contain `certificate.pem` and `key.pem` when Dovecot starts. Its log, state and
   * sockets go here too.
   */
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
  // The owner has a uid only if the test runs as root; otherwise the mailboxes belong to the
  // test's own user.
  const isRoot = owner.uid !== undefined;
  const me = userInfo();
  // Dovecot accepts a group only by its name.
  const group = execFileSync('id', ['-gn'], { encoding: 'utf8' }).trim();
  // Without root, Dovecot can't switch to its usual internal accounts, so all its processes have
  // to run as the current user.
  const own = `
default_internal_user = ${me.username}
default_login_user = ${me.username}
default_internal_group = ${group}
`;
  const { uid, gid } = isRoot ? owner : me;
  // The text begins with a line break because it follows `chroot =` directly. That value must stay
  // empty, since chroot needs root.
  const listener = (name: string, port: number, isEncrypted: boolean) => `
  inet_listener ${name} {
    port = ${port}
    ssl = ${isEncrypted ? 'yes' : 'no'}
  }`;
  const until23 = `
ssl_cert = <${folder}/certificate.pem
ssl_key = <${folder}/key.pem
passdb {
  driver = static
  args = password=${password}
}
userdb {
  driver = static
  args = uid=${uid} gid=${gid} home=${homes}/%Lu allow_all_users=yes
}
mail_location = maildir:~/Maildir`;
  // Dovecot 2.4 wants `dovecot_config_version` before all other settings, which is why this block
  // opens the file.
  const since24 = `
dovecot_config_version = 2.4.0
dovecot_storage_version = 2.4.0
ssl_server_cert_file = ${folder}/certificate.pem
ssl_server_key_file = ${folder}/key.pem
passdb static {
  password = ${password}
}
userdb static {
  fields {
    uid = ${uid}
    gid = ${gid}
    home = ${homes}/%{user | lower}
  }
  static_allow_all_users = yes
}
mail_driver = maildir
mail_path = ~/Maildir`;
  // `first_valid_uid` is lowered because Dovecot by default refuses mailbox owners with a uid
  // below 500, and the mail account used under root has uid 8.
  return `${isBefore24() ? until23 : since24}
base_dir = ${folder}/run
state_dir = ${folder}/state
log_path = ${folder}/log
${isRoot ? '' : own}
protocols = imap submission
listen = 127.0.0.1

ssl = required
ssl_min_protocol = TLSv1.2

auth_mechanisms = plain login
auth_failure_delay = 0
first_valid_uid = 1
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

/** Version 2.4, which came with Debian 13, has other names for some settings. */
function isBefore24(): boolean {
  const version = execFileSync('/usr/sbin/dovecot', ['--version'], { encoding: 'utf8' });
  // "2.3.21" matches and gets the old names; "2.4.1" doesn't.
  return /^2\.[0-3]\./.test(version);
}
