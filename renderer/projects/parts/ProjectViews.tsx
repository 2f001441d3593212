import { Button } from '../../design/Button.tsx';
import { offered } from '../../page/offered.ts';
import { openView } from '../../page/openView.ts';
import { useText } from '../../words/useWords.ts';
import type { ProjectRef } from '../source/source.ts';

const VIEWS = ['files', 'changes', 'preview'];

/** What opens in the pane beside a project. */
export function ProjectViews({ of: ref }: { of: ProjectRef }) {
  const say = useText();
  const views = offered.views.filter(({ kind }) => VIEWS.includes(kind));
  return (
    <div className="ProjectsPage-actions">
      {views.map(view => (
        <Button key={view.kind} size="small" icon={view.icon} onClick={() => openView(view.kind, ref)}>
          {say(view.add?.words ?? view.title(ref))}
        </Button>
      ))}
    </div>
  );
}
