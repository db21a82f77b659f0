/** The `city` of addresses that lie in no city. */
export const LOCAL_NETWORK_LABEL = "局域网";
export const RESERVED_ADDRESS_LABEL = "保留地址";
