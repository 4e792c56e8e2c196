/** Who it is all about, in the languages that he is shouted in. */
export const KATAKANA = 'ウォッボ'
export const ENGLISH = 'MR. WOBBO'
export const PORTUGUESE = 'SEU WOBBO'
export const CARTOON = 'Wobbo Goes!'
export const CARTOON_CAPS = CARTOON.toUpperCase()
export const PRODUCT = 'PLOVIN'
export const CAPTION = `${PRODUCT} ✕ ${CARTOON_CAPS} — EASTER EGG № 01`
