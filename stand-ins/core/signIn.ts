import { authRoutes } from '../../core-contracts/account/routes.ts';
import type { Account } from './accounts.ts';
import type { Core } from './core.ts';
import { anyone, ok, refuse, serve } from './handlers.ts';

export const toldUser = ({ userId, email, name, admin, planId }: Account) => ({
  id: userId,
  email,
  name,
  plan: planId,
  role: admin ? 'admin' : 'user',
});

export function signInHandlers({ accounts }: Core) {
  return serve(authRoutes, anyone, {
    login(request) {
      const { email, password } = request.body;
      const account = typeof email === 'string' ? accounts.byEmail(email) : undefined;
      if (!account || typeof password !== 'string' || !accounts.passwordFits(account, password)) {
        return refuse(401, 'auth_credentials_invalid', 'E-mail or password is wrong.');
      }
      return ok({ token: accounts.startSession(account, request).token, user: toldUser(account) });
    },
  });
}
