import { freeText } from '../../../core-contracts/queryForms.ts';
import { routes } from '../../../core-contracts/routes.ts';
import { Reply } from '../server/handlers.ts';

/** Stands in for the pages of Google, Microsoft and Apple. */
export const signInPageRoutes = routes('bff', {
  page: {
    methods: ['GET', 'POST'],
    path: '/local/sign-in/:provider',
    needs: { return_to: freeText },
    query: { admin_step_up: /^1$/ },
  },
});

export function signInPage({ error }: { error?: string }): Reply {
  const html = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Sign in to the local Core</title>
<style>
  :root { color-scheme: light dark; font: 16px/1.5 system-ui, sans-serif; }
  form { display: grid; gap: 12px; max-width: 320px; margin: 12vh auto; padding: 0 16px; }
  input, button { font: inherit; padding: 8px; }
  label { display: grid; gap: 4px; }
</style>
<form method="post">
  <h1>Sign in</h1>
  <p>This page stands in for the provider's. Use the account that the local Core printed when it started.</p>
  ${error ? `<p role="alert"><strong>${error}</strong></p>` : ''}
  <label>E-mail <input name="email" type="email" autocomplete="username" autofocus></label>
  <label>Password <input name="password" type="password" autocomplete="current-password"></label>
  <button>Sign in</button>
  <button name="cancel" value="1" formnovalidate>Cancel</button>
</form>
</html>`;
  const headers = { 'content-type': 'text/html; charset=utf-8', 'x-frame-options': 'DENY' };
  return new Reply(error ? 400 : 200, html, headers);
}

/** Plays the person at the page: answers the address that the browser is sent to. */
export async function signInAtPage(authUrl: string, person: { email: string; password: string } | 'cancels') {
  const body = new URLSearchParams(person === 'cancels' ? { cancel: '1' } : person);
  const answer = await fetch(authUrl, { method: 'POST', body, redirect: 'manual' });
  const location = answer.headers.get('location');
  if (!location) throw new Error(`The sign-in page did not send the browser back: ${answer.status}`);
  return location;
}
