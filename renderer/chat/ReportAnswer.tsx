import { type MouseEvent, useState } from 'react';
import { copyMarkdown } from '../markdown/copyMarkdown.ts';
import { api, ask } from '../state/bridge.ts';
import { laterModule, useLaterModule } from '../state/later.ts';
import type { ChatMessage } from './state/chatState.ts';
import { useSpeech } from './state/useSpeech.ts';

const reportDialog = laterModule(() => import('../account/reports/ReportDialog.tsx'));

/** Reports an answer that should not be there. `dialog` belongs somewhere on the page. */
export function useReport({ runId, messageId = '' }: Pick<ChatMessage, 'runId' | 'messageId'>) {
  const [isOpen, setOpen] = useState(false);
  const loaded = useLaterModule(reportDialog, isOpen);
  const target = runId ? ({ targetKind: 'run', targetId: runId } as const) : null;
  const dialog = isOpen && loaded && (
    <loaded.default
      open
      onClose={() => setOpen(false)}
      {...(target ?? { targetKind: 'message', targetId: messageId })}
    />
  );
  return { report: () => setOpen(true), dialog };
}

/** The menu of an answer: the system has one of its own for links and for what is selected. */
export function useAnswerMenu(copied: () => string, report: () => void) {
  const { t } = useSpeech();
  return async (event: MouseEvent) => {
    const hasOwnMenu = (event.target as Element).closest('a, input, textarea') || !getSelection()?.isCollapsed;
    if (hasOwnMenu) return;
    event.preventDefault();
    const text = copied();
    const chosen = await ask(
      api.contextMenu.popup([
        { id: 'copy', label: t.copyMessage, enabled: text.trim() !== '' },
        { id: 'report', label: t.report, separatorBefore: true },
      ]),
    );
    if (chosen === 'copy') void copyMarkdown(text);
    if (chosen === 'report') report();
  };
}
