/** What the pages of a developer see of this process. */

import { coreRequestMeter } from '../../core-adapter/core-access/coreRequestMeter.ts';
import {
  setTimelineDiagnosticsEnabled,
  subscribeTimelineDiagnosticReports,
  type TimelineDiagnostic,
} from '../../core-adapter/fact-forms/timelineDiagnostics.ts';
import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';

export interface DeveloperRequestsOptions {
  sendToRenderer(channel: 'developer:timelineDiagnostic', diagnostic: TimelineDiagnostic): void;
}

export function developerHandlers({ sendToRenderer }: DeveloperRequestsOptions) {
  let stopForwarding: (() => void) | null = null;
  return {
    'developer:coreRequestRate': () => coreRequestMeter.summary(),
    'developer:setTimelineDiagnosticsForwarding'(_event, wanted) {
      const on = wanted === true;
      setTimelineDiagnosticsEnabled(on);
      if (on) {
        stopForwarding ??= subscribeTimelineDiagnosticReports(report =>
          sendToRenderer('developer:timelineDiagnostic', report),
        );
      } else {
        stopForwarding?.();
        stopForwarding = null;
      }
      return on;
    },
  } satisfies RequestHandlers<unknown>;
}
