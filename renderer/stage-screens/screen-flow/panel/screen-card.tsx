/** The card of one screen: its picture, and which features it covers or what is wrong with it. */
import { Check, TriangleAlert } from 'lucide-react'
import type { ShownScreen, Stage04View } from '../../../../main/stages/design/screen-flow/records'
import { Checkbox, Icon, PictureCard, Plate } from '../../../ui/kit'
import { displayRatio, featureNames, flawOf, gapOf, nameOf } from '../words'
import styles from './panel.module.css'
import { Wireframe } from './wireframe'

/**
 * The card holds no state of its own: what is picked and what is busy comes in from the panel, and
 * clicks go back through the two callbacks.
 */
interface ScreenCardProps {
  screen: ShownScreen
  view: Stage04View
  /**
   * Null when the panel has no picture of the screen. The wireframe is handed over for that case,
   * and looks fainter if the design no longer has the screen.
   */
  thumbnail: string | null
  selected: boolean
  /**
   * False leaves the checkbox out altogether instead of disabling it; the preview can still be
   * opened.
   */
  selectable: boolean
  /** The screen is being drawn anew. */
  busy: boolean
  onToggle: () => void
  onOpen: () => void
}

export function ScreenCard({
  screen,
  view,
  thumbnail,
  selected,
  selectable,
  busy,
  onToggle,
  onOpen,
}: ScreenCardProps) {
  const { name, purpose, found, features } = screen
  const gap = gapOf(screen, view.gaps)
  const flaw = flawOf(view, screen)
  // Icon, its class and the tone of the card all hang on this one value, so they can’t contradict
  // each other.
  const warns = flaw !== null || gap !== null

  // Names one thing at a time: a flaw goes before a gap, and a gap before the covered features. A
  // screen with both a flaw and a gap shows the flaw alone. If the view has no features, the
  // result is false and there is no such line.
  const detail = () => {
    if (flaw) return flaw.short
    if (gap) return `Missing flow: ${nameOf(gap.featureId, view.features)}`
    return view.features.length > 0 && `Covers: ${featureNames(features, view.features)}`
  }

  return (
    <PictureCard
      src={thumbnail}
      display={displayRatio(screen)}
      missing={<Wireframe missing={!found} />}
      title={name}
      sign={
        <Icon
          icon={warns ? TriangleAlert : Check}
          size={14}
          className={warns ? styles.lacking : styles.covered}
        />
      }
      note={purpose || '—'}
      detail={detail()}
      picked={selected}
      tone={warns ? 'warning' : undefined}
      busy={busy && 'Redesigning'}
      plate={
        selectable && (
          <Plate>
            <Checkbox
              aria-label={`Select ${name}`}
              title={selected ? 'Deselect' : 'Select to regenerate'}
              checked={selected}
              onChange={onToggle}
            />
          </Plate>
        )
      }
      onOpen={onOpen}
      openLabel={`Preview ${name}`}
      className={styles.card}
    />
  )
}
