import type { SectionBuilder } from '../shared/native/applicationMenu.ts';
import type { DesktopPreviewController } from './previewController.ts';

const DESKTOP_PREVIEW_MENU_ID = 'vesk-preview';

/** A way out that no page can take away. */
export const desktopPreviewMenuTemplate =
  (preview: Pick<DesktopPreviewController, 'close'>): SectionBuilder =>
  zh => ({
    id: DESKTOP_PREVIEW_MENU_ID,
    label: zh ? '预览' : 'Preview',
    submenu: [
      {
        id: `${DESKTOP_PREVIEW_MENU_ID}-close`,
        label: zh ? '关闭预览视图' : 'Close preview view',
        accelerator: 'CmdOrCtrl+Shift+E',
        click: () => void preview.close('menu'),
      },
    ],
  });
