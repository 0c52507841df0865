import type { Site } from './sites.ts';

/** X as far as a login goes: a form, a lasting cookie hidden from scripts, another page afterwards. */
export const xLogin: Site = ({ url, form, method, cookies }) => {
  if (url.pathname === '/i/flow/login' && method === 'POST' && form.get('password') === 'secret') {
    const cookie = 'auth_token=abc; Domain=.x.com; Path=/; Max-Age=9999; Secure; HttpOnly';
    return { status: 303, headers: { location: '/home', 'set-cookie': cookie } };
  }
  if (url.pathname === '/home') return `<h1>Home of ${cookies.auth_token ? 'Ada' : 'nobody'}</h1>`;
  return `<form method="post" style="position:absolute;left:20px;top:20px">
    <input name="user" autofocus><input name="password" type="password"><button>Log in</button></form>`;
};
