/** The proposed features, each of which the user puts into the release or into the backlog. */
import { Archive, ArchiveRestore, Pencil, Trash2 } from 'lucide-react'
import { PRIORITIES, PRIORITY_LABEL } from '../../../../common/features'
import type { DecidedFeature } from '../../../../main/stages/definition/features/records'
import {
  Checkbox,
  cx,
  MenuItem,
  MenuSeparator,
  Pill,
  RowMenu,
  Table,
  TBody,
  TD,
  TH,
  THead,
  TR,
} from '../../../ui/kit'
import type { LoadedStage02 } from '../use-stage02'
import styles from './feature-table.module.css'
import { countIncluded, dependencyNames } from './features'

/**
 * `as const` keeps the literal tone names instead of widening them to string. `could` and `wont`
 * share a tone; `Row` sets `wont` apart by muting it.
 */
const PRIORITY_TONE = { must: 'danger', should: 'warning', could: 'neutral', wont: 'neutral' } as const

/**
 * `rows` is what the current tab shows, possibly filtered and sorted. The totals in the foot are
 * not taken from it but from the full list in `handle.state`.
 */
interface FeatureTableProps {
  rows: readonly DecidedFeature[]
  editable: boolean
  handle: LoadedStage02
  onOpen: (row: DecidedFeature) => void
  /** What the table says when it has no rows. */
  empty: string
}

/**
 * Holds no state. A tick sends the opposite of the row’s current `included` to `handle.decide`,
 * and the checkbox keeps showing what the row says, so it changes when a new row comes in.
 */
export function FeatureTable({ rows, editable, handle, onOpen, empty }: FeatureTableProps) {
  const { features, shipped, built } = handle.state
  // Dependencies can point at features of earlier iterations, so those are searched too. The first
  // match wins, which puts a name in the current list ahead of an older one with the same id. An
  // id found nowhere is displayed as it stands.
  const knownFeatures = [...features, ...shipped, ...built]
  // Counted over all features, so that the foot reads the same on the backlog tab. With 10
  // features of which 7 are included, it says “7 included · 3 in backlog”.
  const included = countIncluded(features)
  return (
    <Table className={styles.table}>
      <colgroup>
        <col className={styles.box} />
        <col />
        <col className={styles.priority} />
        <col className={styles.phase} />
        <col className={styles.effort} />
        <col className={styles.depends} />
        <col className={styles.menu} />
      </colgroup>
      <THead className={styles.head}>
        <tr>
          <TH>
            <span className={styles.unseen}>Included</span>
          </TH>
          <TH>Feature</TH>
          <TH>Priority</TH>
          <TH>Phase</TH>
          <TH>Effort</TH>
          <TH>Depends on</TH>
          <TH>
            <span className={styles.unseen}>Actions</span>
          </TH>
        </tr>
      </THead>
      <TBody>
        {rows.map(row => (
          <Row
            key={row.id}
            row={row}
            deps={dependencyNames(row, knownFeatures)}
            editable={editable}
            onToggle={() => handle.decide({ kind: 'include', featureId: row.id, included: !row.included })}
            onOpen={() => onOpen(row)}
            onRemove={() => handle.decide({ kind: 'remove', featureId: row.id })}
          />
        ))}
        {rows.length === 0 && (
          <TR>
            <TD colSpan={7} className={styles.none}>
              {empty}
            </TD>
          </TR>
        )}
      </TBody>
      <tfoot className={styles.foot}>
        <tr>
          <td colSpan={7}>
            <div className={styles.totals}>
              <span>
                {included} included · {features.length - included} in backlog
              </span>
              {PRIORITIES.map(priority => {
                // Features in the backlog are left out, so these counts add up to the included
                // total as long as each priority is listed in `PRIORITIES`.
                const count = features.filter(row => row.included && row.priority === priority).length
                // The comparison yields false for a priority without features, and React renders
                // nothing for false. A bare `count &&` would print a 0.
                return (
                  count > 0 && (
                    <span key={priority} data-priority={priority} className={styles.total}>
                      {PRIORITY_LABEL[priority]} {count}
                    </span>
                  )
                )
              })}
            </div>
          </td>
        </tr>
      </tfoot>
    </Table>
  )
}

interface RowProps {
  row: DecidedFeature
  /** Names of the features and services that this one depends on. */
  deps: string[]
  /**
   * When false, the checkbox is disabled and the menu is gone, but the name can still be clicked
   * to open the feature.
   */
  editable: boolean
  /**
   * Shared by the checkbox and the menu item, so both ways of moving a feature do the same thing.
   */
  onToggle: () => void
  onOpen: () => void
  /**
   * Offered through the menu for features with `added` set. The others can be moved to the backlog
   * but not removed from here.
   */
  onRemove: () => void
}

/**
 * An excluded feature stays in its place in the list: it is styled as out, gets the backlog pill,
 * and loses the colour of its priority. If a feature is both added and edited, only “added by you”
 * is shown.
 */
function Row({ row, deps, editable, onToggle, onOpen, onRemove }: RowProps) {
  const { name, description, priority, phase, effort, included, added, edited } = row
  // The cell has room for two names. Five dependencies show two names and “+3”, with the full list
  // as tooltip. Fewer than two make this negative, which is why both uses test for more than 0 and
  // not for a non-zero value.
  const hiddenCount = deps.length - 2
  return (
    <TR className={cx(styles.row, !included && styles.out)}>
      <TD>
        <Checkbox
          checked={included}
          disabled={!editable}
          aria-label={included ? `Move ${name} to the backlog` : `Include ${name}`}
          onChange={onToggle}
        />
      </TD>
      <TD className={styles.feature}>
        <button type="button" className={styles.open} onClick={onOpen}>
          <span className={styles.title}>
            <span title={name} className={styles.name}>
              {name}
            </span>
            {(added || edited) && (
              <Pill size="sm" tone="accent">
                {added ? 'added by you' : 'edited by you'}
              </Pill>
            )}
            {!included && <Pill size="sm">moved to backlog</Pill>}
          </span>
          {description && (
            <span title={description} className={styles.description}>
              {description}
            </span>
          )}
        </button>
      </TD>
      <TD>
        <Pill
          tone={included ? PRIORITY_TONE[priority] : 'neutral'}
          className={cx((!included || priority === 'wont') && styles.muted)}
        >
          {PRIORITY_LABEL[priority]}
        </Pill>
      </TD>
      <TD>{phase === null ? '—' : `Phase ${phase}`}</TD>
      <TD>{effort ?? '—'}</TD>
      <TD title={hiddenCount > 0 ? deps.join(', ') : undefined} className={styles.deps}>
        {deps.length === 0 ? <span className={styles.muted}>—</span> : deps.slice(0, 2).join(', ')}
        {hiddenCount > 0 && <span className={styles.muted}> +{hiddenCount}</span>}
      </TD>
      <TD>{editable && <Actions row={row} onToggle={onToggle} onOpen={onOpen} onRemove={onRemove} />}</TD>
    </TR>
  )
}

/**
 * Rendered by `Row` for editable tables only, so it doesn’t check that again. The labels follow
 * `row.included`, since the same toggle works in both directions.
 */
function Actions({
  row,
  onToggle,
  onOpen,
  onRemove,
}: Pick<RowProps, 'row' | 'onToggle' | 'onOpen' | 'onRemove'>) {
  return (
    <RowMenu label={`Actions for ${row.name}`}>
      <MenuItem icon={Pencil} label="Edit…" onClick={onOpen} />
      <MenuItem
        icon={row.included ? Archive : ArchiveRestore}
        label={row.included ? 'Move to backlog' : 'Include in scope'}
        onClick={onToggle}
      />
      {row.added && (
        <>
          <MenuSeparator />
          <MenuItem danger icon={Trash2} label="Remove feature" onClick={onRemove} />
        </>
      )}
    </RowMenu>
  )
}
