// Small things that everybody does with texts and with what others have sent.

/** 3 is "03", as stages are numbered. */
export const pad2 = (number: number): string => String(number).padStart(2, '0')

/** "Café Ñandú!" is "-cafe-nandu-", still with the dashes at its ends. */
export const dashed = (text: string): string =>
  text
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')

/** "Café Ñandú!" is "cafe-nandu". */
export const slug = (name: string, fallback: string, longest = 48): string =>
  dashed(name).replace(/^-|-$/g, '').slice(0, longest) || fallback

export const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
