/** Colours, fonts, and what a person who wants little motion is spared. */

export const PALETTE = {
  red: '#ff1f2d',
  yellow: '#ffe600',
  cyan: '#00e5ff',
  magenta: '#ff2bd6',
  paper: '#fff6e5',
  white: '#ffffff',
  ink: '#0b0b0f',
  black: '#000000',
} as const

/** The browser brings no font for Japanese; the one that comes along has the kana, the system's have everything else. */
const JP_FALLBACK =
  '"Dela Gothic One", "Hiragino Sans", "Hiragino Kaku Gothic ProN", "Yu Gothic", "Meiryo", "Noto Sans CJK JP"'

export const DISPLAY_FONT = `"Sora Variable", ${JP_FALLBACK}, sans-serif`
export const MONO_FONT = '"JetBrains Mono Variable", "Geist Mono Variable", ui-monospace, "Menlo", monospace'

/** Each is 1, or 0 when motion is to be reduced: scenes multiply by them. */
interface Motion {
  /** The camera shakes when something lands. */
  shake: number
  /** The screen flashes. */
  flicker: number
  /** Colours come apart, and the picture breaks into bands. */
  tear: number
  /** Things fall onto the screen and spring back, in place of fading in. */
  punch: number
  /** Speed lines turn. */
  spin: number
}

/** All of them 1, or all 0 for a person who wants little motion. */
export const motion = (reduced: boolean): Motion => {
  const on = reduced ? 0 : 1
  return { shake: on, flicker: on, tear: on, punch: on, spin: on }
}

export interface SceneProps {
  /** The kinds of motion that the scene may show. */
  m: Motion
}
