import { freeText } from '../queryForms.ts';
import { routes } from '../routes.ts';

/** Public search services outside of Core, asked without a token. Each has an address of its own. */
export const searchRoutes = routes('gateway', {
  instantAnswer: {
    methods: ['GET'],
    path: '/',
    needs: { q: freeText, format: 'json', no_html: '1', skip_disambig: '1' },
  },
  webPage: { methods: ['GET'], path: '/html/', needs: { q: freeText } },
  openImages: { methods: ['GET'], path: '/v1/images/', needs: { q: freeText, page_size: '12', mature: 'false' } },
  imagePage: { methods: ['GET'], path: '/', needs: { q: freeText, iax: 'images', ia: 'images' } },
  imageList: {
    methods: ['GET'],
    path: '/i.js',
    needs: { l: 'us-en', o: 'json', q: freeText, vqd: freeText, f: ',,,', p: '1' },
  },
});
