import { host, type OwnPage } from './host.ts';
import { settings } from './settings.ts';

/** What can be answered to each kind of question. Null closes it without a choice. */
export interface Answers {
  messageBox: { button: string | number; checked?: boolean };
  openDialog: string[];
  saveDialog: string;
  menu: MenuPick;
}

/** An item of a menu: its id or label, or the way to it through submenus, by id, label or position. */
export type MenuPick = string | (string | number)[];

type Kind = keyof Answers;
interface Question {
  kind: Kind;
  settle(answer: unknown): void;
}

const open = new Set<Question>();
const next: { kind: Kind; answer: unknown; afterMs: number }[] = [];

/** Answers the open question of this kind, or the next one that comes. */
export function answer<K extends Kind>(kind: K, given: Answers[K] | null, afterMs = 0) {
  const question = [...open].find(one => one.kind === kind);
  if (question) setTimeout(() => question.settle(given), afterMs);
  else next.push({ kind, answer: given, afterMs });
}

export function forgetAnswers() {
  next.length = 0;
}

/** Asks the test's answers first, then the person; where neither is there, the question closes without a choice. */
export function ask<K extends Kind>(kind: K, page: () => OwnPage, signal?: AbortSignal): Promise<Answers[K] | null> {
  return new Promise(resolve => {
    const ended = new AbortController();
    const question: Question = {
      kind,
      settle(given) {
        ended.abort();
        open.delete(question);
        signal?.removeEventListener('abort', close);
        resolve(given as Answers[K] | null);
      },
    };
    const close = () => question.settle(null);
    if (signal?.aborted) return close();
    signal?.addEventListener('abort', close);
    open.add(question);

    const at = next.findIndex(one => one.kind === kind);
    const given = at < 0 ? undefined : next.splice(at, 1)[0];
    if (given) setTimeout(() => question.settle(given.answer), given.afterMs);
    else if (host.person) host.person.ask(page(), ended.signal).then(question.settle, close);
    else if (!settings.keepQuestionsOpen) setImmediate(close);
  });
}
