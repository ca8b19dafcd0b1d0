export const ID_LENGTH = 25;
export const DIGITS = '0123456789abcdefghijklmnopqrstuvwxyz';
/** The largest multiple of 36 in a byte. Bytes from here on would favour the digits 0 to 3. */
export const UNBIASED_BYTE_LIMIT = 252;
