import { isRecord } from '../../shared/reading/read.ts';
import type { CardInlineImagePolicy } from '../../window-contract/viewers/isolatedImage.ts';
import type { LivingPage } from '../shared/window/pageLife.ts';
import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';
import type { IsolatedImageView } from './isolatedImageView.ts';
import { closeWithPage } from './isolatedView.ts';

export const imageHandlers = (view: IsolatedImageView, inlinePolicy: () => CardInlineImagePolicy) =>
  ({
    'isolatedImage:open'(event, asked, bounds) {
      closeWithPage(event.sender, view);
      return view.open({ ...(isRecord(asked) && asked), bounds });
    },
    'isolatedImage:setBounds': (_event, bounds) => view.setBounds(bounds),
    'isolatedImage:close': () => view.close('renderer'),
    'isolatedImage:setObscured': (_event, isObscured) => view.setObscured(isObscured === true),
    'isolatedImage:focus': () => view.focus(),
    'isolatedImage:state': () => view.state(),
    'isolatedImage:zoom': (_event, zoom) => view.setZoom(zoom),
    'isolatedImage:inlinePolicy': () => inlinePolicy(),
  }) satisfies RequestHandlers<{ sender: LivingPage }>;
