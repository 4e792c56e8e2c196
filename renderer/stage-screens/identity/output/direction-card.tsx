/** The card of one logo direction: its logo in each of its versions, what it stands for, and the way to select it. */
import { Check } from 'lucide-react'
import { useMemo, useState } from 'react'
import type { ShownDirection } from '../../../../main/stages/design/identity/records'
import { Button, cx, PictureCard, Pill, Plate } from '../../../ui/kit'
import { stageOf, VARIANTS, type VariantId } from '../brand/grounds'
import { svgUrl } from '../svg-url'
import styles from './directions.module.css'

interface DirectionCardProps {
  direction: ShownDirection
  selected: boolean
  /** The direction is being made anew, so its card can’t be used. */
  locked: boolean
  selectable: boolean
  onSelect: () => void
}

export const directionTitle = ({ id, name, imageBy }: Pick<ShownDirection, 'id' | 'name' | 'imageBy'>) =>
  imageBy === 'upload' ? name : `Direction ${id} · ${name}`

export function DirectionCard({ direction, selected, locked, selectable, onSelect }: DirectionCardProps) {
  const [variant, setVariant] = useState<VariantId>('color')
  const { id, summary, rationale, edited } = direction
  const title = directionTitle(direction)
  // Kept between renderings: a logo may have a megabyte, and the screen is drawn again with every letter that is typed.
  const versions = useMemo(
    () =>
      VARIANTS.map(({ id: variantId, label }) => ({
        id: variantId,
        label,
        src: svgUrl(direction.svg[variantId]),
        ground: stageOf(direction, variantId),
      })),
    [direction],
  )
  const shownVersion = versions.find(version => version.id === variant)!
  const canSelect = selectable && !selected && !locked
  return (
    <li title={rationale ?? undefined} className={styles.direction}>
      <PictureCard
        src={shownVersion.src}
        alt={`Direction ${id} mark, ${variant}`}
        ground={shownVersion.ground}
        title={title}
        picked={selected}
        tabIndex={-1}
        inert={locked}
        className={cx(locked && styles.locked, canSelect && styles.selectable)}
        note={
          <>
            <span title={summary || undefined}>{summary || '—'}</span>
            {edited && <span title="Edited by you"> · edited</span>}
          </>
        }
        action={
          selected ? (
            <Pill size="sm" tone="accent" icon={Check}>
              Selected
            </Pill>
          ) : (
            // The card selects on a click anywhere in it, also on this button.
            canSelect && (
              <Button
                variant="link"
                aria-label={`Select ${title}`}
                className={styles.select}
                // Pressed with the keyboard (no click is counted), the button disappears, so its card takes the focus.
                onClick={event => event.detail === 0 && event.currentTarget.closest('section')?.focus()}
              >
                Select
              </Button>
            )
          )
        }
        plate={
          <Plate align="right" onClick={event => event.stopPropagation()}>
            {versions.map(version => (
              <button
                key={version.id}
                type="button"
                title={version.label}
                aria-label={version.label}
                aria-pressed={version.id === variant}
                style={{ background: version.ground }}
                className={styles.variant}
                onClick={() => setVariant(version.id)}
              >
                <img src={version.src} alt="" draggable={false} />
              </button>
            ))}
          </Plate>
        }
        onClick={canSelect ? onSelect : undefined}
      />
    </li>
  )
}
