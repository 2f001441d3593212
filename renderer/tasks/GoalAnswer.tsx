import { record } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { Button } from '../design/Button.tsx';
import { TextField } from '../design/TextField.tsx';
import { Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import type { Ask } from '../page/slots.ts';
import { typedNow, useTypedValue } from '../page/typed/useTyped.ts';
import { useWords } from '../words/useWords.ts';
import './TaskView.css';
import { goals } from './goalStores.ts';
import { goalWords } from './goalWords.ts';

const readRef = record({ taskId: text(200) });

/** An answer in the person's own words. */
export default function GoalAnswer({ ask }: { ask: Ask }) {
  const t = useWords(goalWords);
  const taskId = readRef(ask.view?.[1])?.taskId;
  return taskId === undefined ? null : <SayToGoal taskId={taskId} label={t.yourAnswer} verb={t.answer} />;
}

export function SayToGoal({ taskId, label, verb }: { taskId: string; label: string; verb: string }) {
  const t = useWords(goalWords);
  const [said, setSaid] = useTypedValue(taskId, 'said', text(8_000, 0), '');
  const saying = useAction(async (words: string) => (await goals.say(taskId, words)) ?? true);
  return (
    <form
      className="SayToGoal"
      onSubmit={async event => {
        event.preventDefault();
        if (!said.trim() || saying.isBusy || !(await saying.run(said))) return;
        // What was typed since stays.
        if (typedNow(taskId, 'said') === said) setSaid('');
      }}
    >
      <TextField label={label} value={said} maxLength={8_000} onValue={setSaid} />
      <Button type="submit" size="small" busy={saying.isBusy}>
        {verb}
      </Button>
      <Refused refusal={saying.refusal}>{t.notDone}</Refused>
    </form>
  );
}
