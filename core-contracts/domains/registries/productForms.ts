/** The forms in which the maker's two products are used, and in which of them something is seen. */
export const PRODUCTS = ['veskbrell', 'veskline'] as const;

export const ALL_PRODUCT_FORMS = [
  'veskline_web',
  'veskline_web_workbench',
  'veskline_desktop_macos',
  'veskline_desktop_windows',
  'veskline_desktop_shell',
  'veskline_ios',
  'veskline_mobile_remote',
  'veskbrell_web',
  'veskbrell_web_workbench',
  'veskbrell_desktop_macos',
  'veskbrell_desktop_windows',
  'veskbrell_desktop_shell',
  'veskbrell_ios',
  'veskbrell_android',
  'veskbrell_mobile_remote',
] as const;
export type ProductForm = (typeof ALL_PRODUCT_FORMS)[number];

const everywhere = <const V extends string>(visibility: V) =>
  Object.freeze(ALL_PRODUCT_FORMS.map(productForm => Object.freeze({ productForm, visibility })));
export const defaultVisibility = everywhere('default_visible');
export const advancedOnlyVisibility = everywhere('advanced_only');
export const hiddenVisibilityAll = everywhere('hidden'); // assumed
