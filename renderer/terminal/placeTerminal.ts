/** Where the terminals' one native view lies. All tabs share it, so only the one in sight may take it away. */
import type { ViewPlacedAnswer, ViewPlacement } from '../../window-contract/requests/views/views.ts';
import { api } from '../state/bridge.ts';

let shown: string | null = null;
/** Null until it was said: a page that was loaded anew does not know what the last one said. */
let isObscured: boolean | null = null;

export async function placeTerminal(sessionId: string, placement: ViewPlacement): Promise<ViewPlacedAnswer> {
  const { view } = api.localTerminal;
  if (!placement.isShown) {
    if (shown !== sessionId) return { success: true };
    shown = null;
    return { success: await view.hide() };
  }
  if (isObscured !== placement.isObscured) {
    isObscured = placement.isObscured;
    void view.setObscured(isObscured);
  }
  if (shown === sessionId) return { success: await view.setBounds(placement.bounds) };
  shown = sessionId;
  const answer = await view.show(sessionId, placement.bounds);
  if (!answer.ok && shown === sessionId) shown = null;
  return { success: answer.ok };
}
