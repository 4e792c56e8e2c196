/** One logo with what it stands for, to be looked at in each of its versions, and picked. */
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
  /** The direction is being made anew. */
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
  // A logo may have a megabyte, and the screen is drawn again with every letter that is typed.
  const versions = useMemo(
    () =>
      VARIANTS.map(each => ({
        ...each,
        src: svgUrl(direction.svg[each.id]),
        ground: stageOf(direction, each.id),
      })),
    [direction],
  )
  const shown = versions.find(each => each.id === variant)!
  const canSelect = selectable && !selected && !locked
  return (
    <li title={rationale ?? undefined} className={styles.direction}>
      <PictureCard
        src={shown.src}
        alt={`Direction ${id} mark, ${variant}`}
        ground={shown.ground}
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
            // A press anywhere on the card does the same, so the card takes this one, too.
            canSelect && (
              <Button
                variant="link"
                aria-label={`Select ${title}`}
                className={styles.select}
                // The button goes, and the keyboard's place with it.
                onClick={event => event.detail === 0 && event.currentTarget.closest('section')?.focus()}
              >
                Select
              </Button>
            )
          )
        }
        plate={
          <Plate align="right" onClick={event => event.stopPropagation()}>
            {versions.map(each => (
              <button
                key={each.id}
                type="button"
                title={each.label}
                aria-label={each.label}
                aria-pressed={each.id === variant}
                style={{ background: each.ground }}
                className={styles.variant}
                onClick={() => setVariant(each.id)}
              >
                <img src={each.src} alt="" draggable={false} />
              </button>
            ))}
          </Plate>
        }
        onClick={canSelect ? onSelect : undefined}
      />
    </li>
  )
}
