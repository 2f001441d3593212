import type { AttachedImage, CardInlineImagePolicy } from '../../window-contract/viewers/isolatedImage.ts';
import type { LivingPage } from '../shared/window/pageLife.ts';
import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';
import type { IsolatedImageSourceRead } from './imageSources.ts';
import type { IsolatedImageView } from './isolatedImageView.ts';
import { closeWithPage } from './isolatedView.ts';

interface ImageHandlersOptions {
  inlinePolicy(): CardInlineImagePolicy;
  readAttached(image: AttachedImage): Promise<IsolatedImageSourceRead>;
}

export const imageHandlers = (view: IsolatedImageView, { inlinePolicy, readAttached }: ImageHandlersOptions) =>
  ({
    'isolatedImage:open'(event, asked, bounds) {
      closeWithPage(event.sender, view);
      return view.open({ ...asked, bounds });
    },
    'isolatedImage:openAttached'(event, asked, attached) {
      closeWithPage(event.sender, view);
      return view.openRead(asked, () => readAttached(attached));
    },
    'isolatedImage:setBounds': (_event, bounds) => view.setBounds(bounds),
    'isolatedImage:close': () => view.close('renderer'),
    'isolatedImage:setObscured': (_event, isObscured) => view.setObscured(isObscured),
    'isolatedImage:focus': () => view.focus(),
    'isolatedImage:state': () => view.state(),
    'isolatedImage:zoom': (_event, zoom) => view.setZoom(zoom),
    'isolatedImage:inlinePolicy': () => inlinePolicy(),
  }) satisfies RequestHandlers<{ sender: LivingPage }>;
