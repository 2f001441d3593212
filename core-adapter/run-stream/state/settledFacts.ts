/** What the durable events of a run have put an end to: their live previews change nothing any more. */
import { committedSegmentId } from '../../conversation-facts/progress/assistantRunCommentary.ts';
import { isTerminalEvent } from '../../fact-forms/assistantRunStatus.ts';
import type { AssistantRunEvent } from '../../fact-forms/observation.ts';
import { committedUiComponentId } from '../../ui-components/componentFacts.ts';

export interface SettledFacts {
  ended: boolean;
  /** The reply is complete. */
  replied: boolean;
  /** The web page has a version. */
  published: boolean;
  commentaries: ReadonlySet<string>;
  components: ReadonlySet<string>;
}

/** Live frames come by the thousand between two durable events, so each list of events is looked through once. */
const known = new WeakMap<readonly AssistantRunEvent[], SettledFacts>();

export function settledBy(events: readonly AssistantRunEvent[]): SettledFacts {
  const found = known.get(events);
  if (found) return found;
  const commentaries = new Set<string>();
  const components = new Set<string>();
  const facts: SettledFacts = { ended: false, replied: false, published: false, commentaries, components };
  for (const event of events) {
    if (isTerminalEvent(event)) facts.ended = true;
    else if (event.type === 'assistant_content_done') facts.replied = true;
    else if (event.type === 'artifact_version_committed') facts.published = true;
    const commentary = committedSegmentId(event);
    if (commentary !== null) commentaries.add(commentary);
    const component = committedUiComponentId(event);
    if (component !== null) components.add(component);
  }
  known.set(events, facts);
  return facts;
}
