import type { LivingPage } from '../shared/window/pageLife.ts';
import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';
import type { IsolatedMediaView } from './isolatedMediaView.ts';
import { closeWithPage } from './isolatedView.ts';

export const mediaHandlers = (player: IsolatedMediaView) =>
  ({
    'isolatedMedia:open'(event, asked, bounds) {
      closeWithPage(event.sender, player);
      return player.open({ ...asked, bounds });
    },
    'isolatedMedia:setBounds': (_event, bounds) => player.setBounds(bounds),
    'isolatedMedia:close': () => player.close('renderer'),
    'isolatedMedia:setObscured': (_event, isObscured) => player.setObscured(isObscured),
    'isolatedMedia:focus': () => player.focus(),
    'isolatedMedia:state': () => player.state(),
  }) satisfies RequestHandlers<{ sender: LivingPage }>;
