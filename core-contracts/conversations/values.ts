/** How many messages one answer brings, of the newest and of each older page. */
export const MESSAGE_PAGE = 50;
/** A list of conversations has no further page. */
export const CONVERSATION_LIST_LIMIT = 100;

/** Where conversations are kept: in the cloud, or on one device. */
export const PLACEMENT = /^(?:cloud|device:device_node_[a-f0-9]{32})$/;
