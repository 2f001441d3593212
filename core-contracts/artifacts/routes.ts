import { routes } from '../routes.ts';

export const artifactRoutes = routes('bff', {
  version: { methods: ['GET'], path: '/api/artifacts/:artifactId/versions/:artifactVersionId' },
});
