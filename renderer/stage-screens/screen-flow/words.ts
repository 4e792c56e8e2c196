/** How stage 04 speaks of its screens, and what it knows of each. */
import type { Flow, Gap, ShownScreen, Stage04View } from '../../../main/stages/design/screen-flow/records'

/** What the design is made of: the screens of an application, or the sections of a single page. */
interface Unit {
  one: string
  many: string
}

export const unitOf = ({ mode }: Pick<Stage04View, 'mode'>): Unit =>
  mode === 'single_page' ? { one: 'section', many: 'sections' } : { one: 'screen', many: 'screens' }

/** Whether the design stays in Figma, from where it was imported. All others are Pen.dev documents. */
export const isInFigma = ({ mode, source }: Pick<Stage04View, 'mode' | 'source'>) =>
  mode === 'import' && source?.toolId === 'figma'

export const designToolOf = (view: Pick<Stage04View, 'mode' | 'source'>) =>
  isInFigma(view) ? 'Figma' : 'Pen.dev'

interface Named {
  id: string
  name: string
}

/** The name of the screen or feature with this id. When it isn’t in the list any more, the id itself. */
export const nameOf = (id: string, all: readonly Named[]) => all.find(item => item.id === id)?.name ?? id

export const featureNames = (ids: readonly string[], features: readonly Named[]) =>
  ids.map(id => nameOf(id, features)).join(' · ') || '—'

type Size = Pick<ShownScreen, 'width' | 'height'>

/** `width`: how wide a frame for such a device is at most, in pixels. `height`: how many times as high as wide its display is. */
const PHONE = { width: 600, height: 2.4 }
const TABLET = { width: 1024, height: 1.65 }

/**
 * Width to height of what a phone or a tablet shows of the frame at once, which may go on below. Null: it is a page in a window,
 * however long, or its size isn't known.
 */
export function displayRatio({ width, height }: Size): number | null {
  if (!width || !height || width > TABLET.width || height <= width) return null
  const device = width > PHONE.width ? TABLET : PHONE
  return Math.max(width / height, 1 / device.height)
}

/** Whether the frame is what a phone shows at once. Such a frame can be shown whole, and everything in it can still be read. */
export const isPhoneDisplay = ({ width, height }: Size): boolean =>
  Boolean(width && height && width <= PHONE.width && height > width && height <= width * PHONE.height)

/**
 * Why a screen can’t be taken for finished: `short` for its card, `long` for its dialog. Null when nothing is wrong with it. What the
 * screen doesn’t show of a feature is a gap, and not told here.
 */
export function flawOf(
  view: Pick<Stage04View, 'mode' | 'source'>,
  { found, doubt }: Pick<ShownScreen, 'found' | 'doubt'>,
): { short: string; long: string } | null {
  const tool = designToolOf(view)
  const file = isInFigma(view) ? 'the Figma file' : 'design.pen'
  if (!found) return { short: `Not in ${file} anymore`, long: `This frame isn’t in ${file} anymore.` }
  switch (doubt) {
    case 'empty':
      return {
        short: 'Nothing is drawn on it yet',
        long: `Nothing is drawn in this frame yet. Draw it in ${tool}, then sync.`,
      }
    case 'unseen':
      return {
        short: 'No picture of it could be made',
        long: `${tool} couldn’t make a picture of it. Open ${file} in ${tool} to see it, or sync to try again.`,
      }
    case 'unlisted':
      return {
        short: 'A run has left it unfinished',
        long: `A run has left this frame in ${file} unfinished, and it would be approved with the rest. Regenerate the ${unitOf(view).many}, or delete it in ${tool}, then sync.`,
      }
    default:
      return null
  }
}

export const gapOf = ({ id }: Pick<ShownScreen, 'id'>, gaps: readonly Gap[]) =>
  gaps.find(({ screenId }) => screenId === id) ?? null

export const flowsWith = ({ id }: Pick<ShownScreen, 'id'>, flows: readonly Flow[]) =>
  flows.filter(({ steps }) => steps.includes(id))

/** Whether the run that is at work draws this screen anew. */
export function redoing(
  { working, gaps }: Pick<Stage04View, 'working' | 'gaps'>,
  screen: ShownScreen,
): boolean {
  switch (working?.scope) {
    case 'all':
      return true
    case 'screens':
      return working.screenIds.includes(screen.id)
    case 'gaps':
      return gapOf(screen, gaps) !== null
    default:
      return false
  }
}

/** "PRODUCT.md v1", "styleguide.md v2": what the designs are made from. */
export const inputsOf = ({ product, featuresDoc, styleguide }: Stage04View): string[] => [
  ...(product ? [`${featuresDoc} v${product.currentVersion}`] : []),
  ...(styleguide ? [`styleguide.md v${styleguide.currentVersion}`] : []),
]

export const missingFlowLabel = (gaps: readonly Gap[]) =>
  gaps.length === 1 ? 'Generate missing flow' : 'Generate missing flows'
