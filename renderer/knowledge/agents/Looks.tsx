import { readAppearance } from '../../../core-adapter/knowledge/agentFacts.ts';
import type { NamedAgent } from '../../../core-adapter/knowledge/agents.ts';
import { VESK_ACCENTS, VESK_STYLES } from '../../../core-contracts/knowledge/agentLooks.ts';
import { Card, CardRow } from '../../design/Card.tsx';
import { Select } from '../../design/Select.tsx';
import { isOutdated, Refused } from '../../page/Answered.tsx';
import { part } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { useChanges } from '../../page/useChanges.ts';
import { isRefusal } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { AgentFace } from './AgentFace.tsx';
import { askAgent } from './area.ts';
import { areaWords } from './areaWords.ts';

export interface LooksProps {
  agent: NamedAgent;
  again(): Promise<readonly NamedAgent[] | null>;
}

/** How an agent is drawn. The default one has no colour of its own. */
export function Looks({ agent, again }: LooksProps) {
  const t = useWords(areaWords);
  const { id: veskId, revision, isDefault } = agent;
  const styling = useChanges(
    useAnswer(() => part(askAgent('appearance.get'), readAppearance)),
    ({ style }) => askAgent('appearance.put', { style }),
  );
  const now = async () => (await again())?.find(one => one.id === veskId) ?? null;
  const colouring = useChanges({ answer: agent, again: now }, async ({ accent }, whole) => {
    // Each change has a revision of its own.
    const next = await whole();
    return isRefusal(next) ? next : askAgent('agents.accent', { veskId, expectedRevision: next.revision, accent });
  });
  const refusal = styling.refusal ?? colouring.refusal;
  const mayColour = !isDefault && revision !== undefined;
  if (!styling.shown) return null;
  const { style } = styling.shown;
  const { accent } = colouring.shown ?? agent;
  return (
    <Card title={t.look_title}>
      <CardRow label={t.style} about={t.styleAbout}>
        <div className="AgentFace-choice">
          <AgentFace style={style} accent={accent} />
          <Select
            label={t.style}
            value={style}
            options={VESK_STYLES.map(value => ({ value, label: t[value] }))}
            onValue={next => void styling.change({ style: next })}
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
            onValue={next => void (next !== '' && colouring.change({ accent: next }))}
          />
        </CardRow>
      )}
      <Refused refusal={refusal} known={isOutdated(refusal) && t.changedElsewhere}>
        {t.notDone}
      </Refused>
    </Card>
  );
}
