import { TextField } from '../../design/TextField.tsx';
import type { Ask } from '../../page/slots.ts';
import { useStore } from '../../state/createStore.ts';
import { useWords } from '../../words/useWords.ts';
import { pausedWords } from './pausedWords.ts';
import { pausedAsks } from './programs.ts';

/** The person's own words to what a run asks. */
export function AnswerField({ ask: { id } }: { ask: Ask }) {
  const t = useWords(pausedWords);
  const text = useStore(pausedAsks.typed, ({ byId }) => byId.get(id) ?? '');
  return (
    // No key sends it: the button does.
    <form onSubmit={event => event.preventDefault()}>
      <TextField label={t.yourAnswer} value={text} autoComplete="off" onValue={value => pausedAsks.type(id, value)} />
    </form>
  );
}
