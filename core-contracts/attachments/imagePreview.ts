/** Whether an image of an artifact may be shown at once, or only in the isolated viewer, which is the rule without a word. */
export const ASSISTANT_IMAGE_PREVIEW_MODES_V1 = ['direct', 'isolated'] as const;
export type AssistantImagePreviewMode = (typeof ASSISTANT_IMAGE_PREVIEW_MODES_V1)[number];
/** The only previews that have such a mode. */
export const RASTER_IMAGE_RUNTIME = 'raster-image';
