/** What the durable events of a run have put an end to: their live previews change nothing any more. */
import { type GrowingList, listSum } from '../../../shared/growingList.ts';
import { committedSegmentId } from '../../conversation-facts/progress/assistantRunCommentary.ts';
import { isTerminalEvent } from '../../fact-forms/assistantRunStatus.ts';
import type { AssistantRunEvent } from '../../fact-forms/observation.ts';
import { committedUiComponentId } from '../../ui-components/componentFacts.ts';

interface Settled {
  ended: boolean;
  /** The reply is complete. */
  replied: boolean;
  /** The web page has a version. */
  published: boolean;
  readonly commentaries: Set<string>;
  readonly components: Set<string>;
}
export type SettledFacts = Readonly<Omit<Settled, 'commentaries' | 'components'>> & {
  readonly commentaries: ReadonlySet<string>;
  readonly components: ReadonlySet<string>;
};

function begin(): Settled {
  return { ended: false, replied: false, published: false, commentaries: new Set(), components: new Set() };
}

function withFactsOf(facts: Settled, event: AssistantRunEvent): Settled {
  if (isTerminalEvent(event)) facts.ended = true;
  else if (event.type === 'assistant_content_done') facts.replied = true;
  else if (event.type === 'artifact_version_committed') facts.published = true;
  const commentary = committedSegmentId(event);
  if (commentary !== null) facts.commentaries.add(commentary);
  const component = committedUiComponentId(event);
  if (component !== null) facts.components.add(component);
  return facts;
}

export const settledFactsOf: (events: GrowingList<AssistantRunEvent>) => SettledFacts = listSum(begin, withFactsOf);
