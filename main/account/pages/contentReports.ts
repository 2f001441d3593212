/** What a person reports to the people who look after the service, and the reports that they made before. */
import type { ContentReport } from '../../../core-adapter/account/contentReports.ts';
import { accountGatewayRoutes } from '../../../core-contracts/account/routes.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { IpcAnswer } from '../../../window-contract/requests/request.ts';
import type { FetchJsonOptions, JsonAnswer } from '../../shared/core-requests/fetchJson.ts';
import { relayedAnswer } from '../../shared/core-requests/relayedAnswer.ts';
import type { AccountSession } from '../session/session.ts';
import { createAccountCalls } from './accountCalls.ts';

const TIMEOUT_MS = 15_000;

export interface ContentReportsOptions {
  session: Pick<AccountSession, 'token' | 'holds'>;
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  coreBaseUrl: string;
}

export function createContentReports(options: ContentReportsOptions) {
  const { session, coreBaseUrl } = options;
  const ask = createAccountCalls(options);

  return async function contentReportsRequest(
    method: 'GET' | 'POST' | null,
    body: ContentReport | null,
  ): Promise<IpcAnswer> {
    const token = session.token();
    if (token === '') {
      return { success: false, status: 401, code: 'auth_required', error: 'Sign in to VeskBrell first.' };
    }
    const report = method === 'POST' ? body : null;
    if (method !== 'GET' && !report) {
      const error = 'This report is not supported.';
      return { success: false, status: 400, code: 'report_request_invalid', error };
    }
    const call = { token, timeoutMs: TIMEOUT_MS };
    try {
      return relayedAnswer(
        report
          ? await ask(coreBaseUrl + accountGatewayRoutes.report.path(), { ...call, method: 'POST', body: report })
          : await ask(coreBaseUrl + accountGatewayRoutes.ownReports.path(), call),
      );
    } catch (error) {
      return { success: false, status: 0, error: messageOf(error) };
    }
  };
}
