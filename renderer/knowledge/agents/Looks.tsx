import { readAppearance } from '../../../core-adapter/knowledge/agentFacts.ts';
import type { NamedAgent } from '../../../core-adapter/knowledge/agents.ts';
import { VESK_ACCENTS, VESK_STYLES } from '../../../core-contracts/knowledge/agentLooks.ts';
import { Card, CardRow } from '../../design/Card.tsx';
import { Select } from '../../design/Select.tsx';
import { Refused } from '../../page/Answered.tsx';
import { part, useAction } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { useWords } from '../../words/useWords.ts';
import { AgentFace, type Style } from './AgentFace.tsx';
import { askAgent } from './area.ts';
import { areaWords } from './areaWords.ts';

/** How an agent is drawn. The default one has no colour of its own. */
export function Looks({ agent, onChanged }: { agent: NamedAgent; onChanged(): void }) {
  const t = useWords(areaWords);
  const { id: veskId, accent, revision: expectedRevision, isDefault } = agent;
  const { answer, again } = useAnswer(() => part(askAgent('appearance.get'), readAppearance));
  const styling = useAction((style: Style) => askAgent('appearance.put', { style }));
  const colouring = useAction((next: string) => askAgent('agents.accent', { veskId, expectedRevision, accent: next }));
  const refusal = styling.refusal ?? colouring.refusal;
  const mayColour = !isDefault && expectedRevision !== undefined;
  if (!answer) return null;
  return (
    <Card title={t.look_title}>
      <CardRow label={t.style} about={t.styleAbout}>
        <div className="AgentFace-choice">
          <AgentFace style={answer.style} accent={accent} />
          <Select
            label={t.style}
            value={answer.style}
            options={VESK_STYLES.map(value => ({ value, label: t[value] }))}
            disabled={styling.isBusy}
            onValue={style => void styling.run(style).then(again)}
          />
        </div>
      </CardRow>
      {mayColour && (
        <CardRow label={t.accent}>
          <Select
            label={t.accent}
            value={accent ?? ''}
            options={[
              ...(accent === null ? [{ value: '' as const, label: t.none }] : []),
              ...VESK_ACCENTS.map(value => ({ value, label: t[value] })),
            ]}
            disabled={colouring.isBusy}
            onValue={next => void (next !== '' && colouring.run(next).then(onChanged))}
          />
        </CardRow>
      )}
      <Refused refusal={refusal} known={refusal?.status === 409 && t.changedElsewhere}>
        {t.notDone}
      </Refused>
    </Card>
  );
}
