import { useEffect, useRef, useState } from 'react';
import { sameJson } from '../../../shared/json.ts';
import type { Reader } from '../../../shared/reading/read.ts';
import { api } from '../../state/bridge.ts';
import { commonWords } from '../../words/common.ts';
import { useWords } from '../../words/useWords.ts';
import { typedNow, useTypedValue } from './useTyped.ts';

/**
 * What a person fills into a dialog. It outlives the application until `forget`, which belongs to cancelling. `of` names what
 * is changed; without it, something new is made.
 */
export function useFields<T extends object>(form: string, of: string | undefined, read: Reader<T>, first: () => T) {
  const t = useWords(commonWords);
  const [begun] = useState(first);
  const place = [`${form}-dialog`, of ?? 'new'] as const;
  const [typed, setTyped] = useTypedValue<T | undefined>(...place, read, undefined);
  const fields = typed ?? begun;
  const shown = useRef<T | null>(null);
  useEffect(() => {
    shown.current = fields;
    return () => {
      shown.current = null;
    };
  });
  return {
    fields,
    change: (part: Partial<T>) => setTyped({ ...fields, ...part }),
    forget: () => setTyped(undefined),
    /**
     * Sends them; null where that was refused. Who has closed the dialog by then no longer sees why, and is asked whether to
     * try again. `what` is what they call it.
     */
    async send<Done>(what: string, work: () => Promise<Done | null>): Promise<Done | null> {
      const isLeft = () => shown.current === null;
      const message = t.maybeNotSaved(what.length > 200 ? `${what.slice(0, 200)}…` : what);
      for (;;) {
        const done = await work();
        if (done !== null || !isLeft()) return done;
        if (!(await api.dialog.confirmChoice({ message, confirmLabel: t.retry })) || !isLeft()) return null;
      }
    },
    /**
     * For an answer that may have come late: these fields are saved. Whether the dialog can close, because it still stands
     * there and nothing was typed since; what was typed stays, and `next` is what belongs to sending that.
     */
    saved(sent: T, next: Partial<T> = {}): boolean {
      const now = shown.current;
      const isSent = (one: unknown) => sameJson(read(one), read(sent));
      if (now && !isSent(now)) {
        setTyped({ ...now, ...next });
        return false;
      }
      if (isSent(typedNow(...place))) setTyped(undefined);
      return now !== null;
    },
  };
}
