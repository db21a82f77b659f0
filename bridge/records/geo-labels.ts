/** Used in the field `city` for addresses that have no place. */
export const LOCAL_NETWORK_LABEL = "局域网";
export const RESERVED_ADDRESS_LABEL = "保留地址";
