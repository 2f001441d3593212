/** Where the links open that a person clicks in this window. */
import { linkPreviewTarget } from '../../core-contracts/runner/runs/linkTarget.ts';
import { record } from '../../shared/reading/read.ts';
import { oneOf } from '../../shared/reading/values.ts';
import { api, ask } from '../state/bridge.ts';
import { createKeptStore } from '../state/keptStore.ts';
import { session } from '../state/stores.ts';
import { openView } from './openView.ts';

export const LINK_PLACES = ['beside', 'browser'] as const;

export const linkPlace = createKeptStore('links', record({ place: oneOf(LINK_PLACES) }), { place: 'beside' });

/** The view shows no page that only this network can reach, and before the sign-in there is no view. */
api.localRunner.onOpenLink(({ url }) => {
  const isBeside = linkPlace.get().place === 'beside' && session.get().phase === 'signedIn';
  if (isBeside && linkPreviewTarget(url)) openView('preview', { link: url });
  else void ask(api.localRunner.openLinkInBrowser(url));
});
