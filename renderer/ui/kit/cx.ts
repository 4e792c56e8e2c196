/** Class names joined into one attribute; what isn't set falls out. */
export const cx = (...names: (string | false | null | undefined)[]) => names.filter(Boolean).join(' ')
