/** Removes what this computer keeps of the person: settings, sign-in and local chats. Nothing at Core is touched. */
import {
  type AssistantRunCancelSettlement,
  requireSuccessfulAssistantRunCancellations,
} from '../../core-adapter/run-stream/inFlightRuns.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { ClearDataAnswer } from '../../window-contract/requests/window.ts';
import type { AccountSession, Decision } from '../account/session/session.ts';
import type { DestructiveAction } from '../approvals/destructiveActionConfirm.ts';
import type { NativeConfirmOutcome } from '../shared/native/personAsked.ts';
import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';

/** Long enough for the browser to get the page. */
const QUIT_AFTER_MS = 500;

export interface ClearDataOptions {
  /** Asks the person. */
  confirmDestructive(action: DestructiveAction): Promise<NativeConfirmOutcome>;
  session: Pick<AccountSession, 'token' | 'decide' | 'leave' | 'whileSigningOut'>;
  /** Stops the answers in every conversation. */
  cancelRuns(source: 'clear_all_data'): Promise<AssistantRunCancelSettlement>;
  /** Has Core end the session. Waits for it no longer than a sign-out does. */
  endAtCore(): Promise<unknown>;
  /** Ends the session on this computer, tells the window, and lets go of all that was held under it. */
  clearLocalAuthSession(): void;
  /** Each throws when its file still holds what was to go. This computer's own key stays. */
  clearSettings(): void;
  clearChats(): void;
  /** Takes back what had followed from the settings. */
  settingsCleared(): void;
  openDownloadPage(): Promise<void>;
  quit(): void;
  log: Log;
  clock?: Clock;
}

export type ClearData = ReturnType<typeof createClearData>;

export function createClearData(options: ClearDataOptions) {
  const { session, log, clock = systemClock } = options;
  const listeners = new Set<{ clear(): unknown }>();

  async function clearEverything(decision: Decision): Promise<void> {
    // Whoever is signed in by now has answers, pages and keys of their own.
    const check = () => {
      if (!decision.stands()) throw changed();
    };
    check();
    if (session.token() !== '') {
      requireSuccessfulAssistantRunCancellations(await options.cancelRuns('clear_all_data'));
    }
    check();
    for (const { clear } of [...listeners]) {
      try {
        await clear();
      } catch (error) {
        log.warn(`A host could not clear its data: ${messageOf(error)}`);
      }
    }
    if (!session.leave(decision)) throw changed();
    // Nobody could do it later: this computer would stay that account's, and keep everybody else out.
    await options.endAtCore();
    check();
    options.clearLocalAuthSession();
    const failures: unknown[] = [];
    for (const clear of [options.clearSettings, options.clearChats, options.settingsCleared]) {
      try {
        clear();
      } catch (error) {
        failures.push(error);
      }
    }
    if (failures.length > 0) throw failures[0];
  }

  /** Without a question: only for who has asked one. */
  async function handleClearAllData(decision = session.decide()): Promise<ClearDataAnswer> {
    try {
      await session.whileSigningOut(() => clearEverything(decision));
      log.info('All data cleared');
      return { success: true };
    } catch (error) {
      log.error(`Clear data failed: ${messageOf(error)}`);
      return { success: false };
    }
  }

  async function confirmed(action: DestructiveAction): Promise<ClearDataAnswer> {
    // The box may be left open until somebody else is signed in: it asked about nothing of theirs.
    const decision = session.decide();
    const outcome = await options.confirmDestructive(action);
    if (outcome === 'confirmed') return handleClearAllData(decision);
    log.info(`Clear all data not done: ${outcome}`);
    return { success: false, code: `clear_all_data_${outcome}`, ...(outcome === 'cancelled' && { cancelled: true }) };
  }

  async function handleUninstall(): Promise<ClearDataAnswer> {
    const answer = await confirmed('uninstall');
    if (!answer.success) return answer;
    options.openDownloadPage().catch(error => log.warn(`The download page could not be opened: ${messageOf(error)}`));
    clock.after(QUIT_AFTER_MS, options.quit);
    return answer;
  }

  return {
    /**
     * For who keeps data of their own. They are called one after another, while the account is still known. Gives back
     * what ends it.
     */
    onAllDataClearing(clear: () => unknown): () => void {
      const listener = { clear };
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    handleConfirmedClearAllData: () => confirmed('clear_all_data'),
    handleClearAllData: () => handleClearAllData(),
    handleUninstall,
  };
}

const changed = () => new Error('The sign-in has changed meanwhile.');

export const clearDataHandlers = ({ handleConfirmedClearAllData, handleUninstall }: ClearData) =>
  ({
    'app:clearAllData': () => handleConfirmedClearAllData(),
    'app:uninstall': () => handleUninstall(),
  }) satisfies RequestHandlers<unknown>;
