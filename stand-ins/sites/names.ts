// Led to this computer by whoever starts the browser: a site of a loopback address is no page of the web.
export const FERRY_HOST = 'ferry.example.com';
export const MOVING_HOST = 'moving.example.com';
