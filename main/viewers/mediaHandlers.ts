import { isRecord } from '../../shared/reading/read.ts';
import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';
import type { IsolatedMediaView } from './isolatedMediaView.ts';

export const mediaHandlers = (player: IsolatedMediaView) =>
  ({
    'isolatedMedia:open': (_event, asked, bounds) => player.open({ ...(isRecord(asked) && asked), bounds }),
    'isolatedMedia:setBounds': (_event, bounds) => player.setBounds(bounds),
    'isolatedMedia:close': () => player.close('renderer'),
    'isolatedMedia:setObscured': (_event, isObscured) => player.setObscured(isObscured === true),
    'isolatedMedia:state': () => player.state(),
  }) satisfies RequestHandlers<unknown>;
