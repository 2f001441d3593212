/** How two pages look in the browser of this Core, as WebP. */
export const SITE_PICTURE =
  'UklGRkQBAABXRUJQVlA4TDcBAAAvv8OVAEdgpgGSNFQmGagpnBevNZS2bQThztD9paJb5oY4+PNTEwBI078ZswEZNvg6//H/J9eF20vxMTIwRT4CgINIsqUGC1iIhW8BC1iIhVj4zjkfjyu/I/o/AT/+53/+f0Ptdjxbw+LThtXyHzDwP//z/ytmx//8z//830ReD/n6Poee//iP/25xOY7ruzj/8R//PQZKGvnvxS3H/Ne4Ug49/z1g9vH+kGP+a1wpKeS/l7cc81/jSgmb//4I5Pj/13jo+Y//+I+Ixj3lP8Hptsh//yY2z39qk2P+4z/+IwD+53/+53/+byDtw5/Whz+tD5//+K+1rW56n+qm96lumv8aOWJeJuZlYuY/bCghrquEuK4SIv+dPDEvE/MyMfMf//Ef//Ef//3L4n/+53/+53/+5/8wAQA=';
export const FORM_PICTURE =
  'UklGRvgAAABXRUJQVlA4TOwAAAAvv8OVAC9AJEASOcMDs//fWL1BFmCiM4OZ5G/Q2Zmato2gqZx+/oRuv/mP/68nkKM6BMAgkiQnZwELWMACFt6/n0S8/47o/wQc/M///J+hRsf5j2n4n//5P8UM/ud//uf/5fjtNvIf//HfUto+RP7jP5247vzHf/y3lBaXmf+ApdTNf3OK68t/sHLd+Y//Mpm4zPwHLKV9/ps/XF/+g5Xrzn/8l8nEZeY/YCk18t/s4vryH6xcd/7jP/7jv2/ZeZn5j//yoWia/yYRI+Y//stsrjv/8R//8R//8R//8z//8z//8z//8z//83/uDA==';
