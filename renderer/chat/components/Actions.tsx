import { parseUiTemplateV1 } from '../../../core-adapter/ui-components/specs/calcTemplate.ts';
import type { UiActionRef } from '../../../core-adapter/ui-components/specs/references.ts';
import { Button } from '../../design/Button.tsx';
import { ExternalIcon } from '../../design/icons.tsx';
import { linkAddress } from '../../markdown/addresses.ts';
import { isFollowup, useAbout, useFollowup } from './parts/about.tsx';
import { SendNote } from './parts/SendNote.tsx';

/** The buttons of a component that its own fields do not offer: a form and a calculator draw theirs themselves. */
export function Actions({ without }: { without: number | undefined }) {
  const { actions } = useAbout();
  const offered = actions
    .map((action, at) => ({ action, at }))
    // A form sends what was entered, so a link behind its button stays one of its own.
    .filter(({ action, at }) => isOffered(action) && (at !== without || !isFollowup(action)));
  if (offered.length === 0) return null;
  return (
    <div className="Component-actions">
      {offered.map(({ action, at }) =>
        isFollowup(action) ? (
          <FollowupButton key={at} at={at} />
        ) : (
          <a
            key={at}
            className="Button"
            data-kind="plain"
            data-size="small"
            href={action.ref}
            target="_blank"
            rel="noreferrer"
          >
            <span className="Button-content">
              <ExternalIcon />
              {action.label ?? new URL(action.ref).host}
            </span>
          </a>
        ),
      )}
    </div>
  );
}

/** What a template asks for is set in the component, whose own button sends it then. */
function isOffered(action: UiActionRef): boolean {
  if (!('template' in action)) return action.kind === 'link' && linkAddress(action.ref) !== null;
  const template = parseUiTemplateV1(action.template);
  return template.ok && template.refs.length === 0;
}

function FollowupButton({ at }: { at: number }) {
  const { action, isReady, send } = useFollowup(at);
  return (
    <>
      <Button size="small" disabled={!isReady} onClick={() => send({})}>
        {action?.label}
      </Button>
      <SendNote isReady={isReady} />
    </>
  );
}
