/** What can be set of a drawn text. Lengths are CSS pixels, times are seconds. */
export interface TechTextSettings {
  text: string
  /** Empty: that of the place where the text stands. */
  fontFamily: string
  fontWeight: number
  /** The largest size; the text shrinks until it fits. */
  fontSize: number
  /** In em. */
  letterSpacing: number
  color: string
  /** For everything that isn't a letter. */
  accentColor: string
  align: 'left' | 'center' | 'right'
  /** The radius of the "area" lens. */
  reach: number
  /** The part of that radius in which the lens fades out. */
  softness: number
  dashLength: number
  dashGap: number
  strokeWidth: number
  lineStyle: 'dashed' | 'solid'
  /** What shows as its outline: the letter in focus, all that lies under a lens, or nothing. */
  reveal: 'letter' | 'area' | 'none'
  /** How many specks blink around the frame. */
  specks: number
  /** Whether the letter in focus is framed. */
  selection: boolean
  /** Whether the frame and the guide lines have labels. */
  labels: boolean
  draggable: boolean
  /** How springy a letter returns, from 0 to 1. */
  bounce: number
  /** Whether the focus wanders over the text while the pointer is away. */
  sweep: boolean
  /** Of the sweep and of what runs around the frame; 1 is the usual one. */
  speed: number
  /** Whether a click throws a letter up. */
  clickKick: boolean
  intro: 'none' | 'type' | 'metrics' | 'assemble'
  introDuration: number
  /** Whether a letter in focus brings the lines that the font is built on. */
  guides: boolean
}

export const DEFAULTS: TechTextSettings = {
  text: 'Part of',
  fontFamily: '',
  fontWeight: 600,
  fontSize: 150,
  letterSpacing: -0.05,
  color: 'currentColor',
  accentColor: 'currentColor',
  align: 'center',
  reach: 200,
  softness: 0.7,
  dashLength: 4,
  dashGap: 2,
  strokeWidth: 1.5,
  lineStyle: 'dashed',
  reveal: 'letter',
  specks: 15,
  selection: true,
  labels: true,
  draggable: true,
  bounce: 0.4,
  sweep: true,
  speed: 1,
  clickKick: true,
  intro: 'none',
  introDuration: 2,
  guides: false,
}
