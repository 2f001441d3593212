// assumed: where the service serves previews. A build for a deployment sets all three.
export const SERVICE_DOMAIN = 'veskbrell.example';
/** Each preview has a host of its own under this zone. */
export const PREVIEW_ZONE = `preview.${SERVICE_DOMAIN}`;
export const CORE_RENDERER_ORIGIN = `https://renderer.${SERVICE_DOMAIN}`;
