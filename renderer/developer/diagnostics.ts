/** What neither process could read of runs, in one list, while a developer looks. */
import {
  readTimelineDiagnostic,
  reportTimelineDiagnostic,
  setTimelineDiagnosticsEnabled,
} from '../../core-adapter/fact-forms/timelineDiagnostics.ts';
import { api, ask } from '../state/bridge.ts';

let stop: (() => void) | null = null;

export function collectDiagnostics(on: boolean) {
  setTimelineDiagnosticsEnabled(on);
  void ask(api.developer.setTimelineDiagnosticsForwarding(on));
  if (!on) {
    stop?.();
    stop = null;
  }
  if (on) {
    stop ??= api.on('developer:timelineDiagnostic', sent => {
      const read = readTimelineDiagnostic(sent);
      if (read) reportTimelineDiagnostic(read);
    });
  }
}
