/** The list of AI teammates: what each of them does or waits for, and a button for what the user can do next. */
import { memo, useState } from 'react'
import type { Teammate } from '../../../main/team/records'
import { chipsFor, useToolStatuses } from '../../projects/pipeline/stages/tool-statuses'
import { Avatar, Button, cx, StatusPill, ToolChip } from '../../ui/kit'
import { ACTION, type Action, shortToolName, statusPillOf } from '../words'
import styles from './roster.module.css'

/**
 * The Talk button's id is built in one place, so that code elsewhere can find the button from the
 * teammate's id.
 */
export const talkButtonId = (teammateId: string) => `talk-${teammateId}`

/**
 * What this list doesn't use itself is passed on to each card unchanged.
 */
interface RosterProps {
  /**
   * An empty list is worded as a search without a match.
   */
  teammates: Teammate[]
  /** What the user searches for. Only quoted here: `teammates` are filtered already. */
  query: string
  /** Says when queued work begins. Null for other work. */
  beginningOf: (assignmentId: string) => string | null
  /**
   * False disables the buttons for assigning, pausing and resuming. Talk and the other actions
   * stay usable.
   */
  canAssign: boolean
  onTalk: (teammate: Teammate) => void
  /**
   * The card's button shows that it is loading until this promise resolves. It is expected to
   * resolve after a failure too, because a rejection would skip the step that ends the loading.
   */
  onAction: (teammate: Teammate, action: Action) => Promise<void>
  /** Null for users who may not change teammates. */
  onChange: ((teammate: Teammate) => void) | null
}

/**
 * `card` gathers the props that are the same for every card: `canAssign` and the three callbacks.
 * `beginningOf` is called here, not in the card, so a card receives plain text that `memo` can
 * compare.
 */
export function Roster({ teammates, query, beginningOf, ...card }: RosterProps) {
  // Read once for the whole list and handed down, so the cards don't each ask for the statuses.
  const statuses = useToolStatuses()
  return (
    <section aria-labelledby="roster" className={styles.roster}>
      <header className={styles.head}>
        <h2 id="roster" className={styles.title}>
          Roster
        </h2>
        <span aria-hidden className={cx(styles.label, styles.place)}>
          Project and stage
        </span>
        <span aria-hidden className={cx(styles.label, styles.paired)}>
          Paired with
        </span>
      </header>
      {teammates.length === 0 ? (
        <p className={styles.none}>No teammates match “{query}”.</p>
      ) : (
        <ul>
          {teammates.map(teammate => (
            <TeammateCard
              key={teammate.id}
              teammate={teammate}
              beginning={teammate.assignment && beginningOf(teammate.assignment.id)}
              statuses={statuses}
              {...card}
            />
          ))}
        </ul>
      )}
    </section>
  )
}

/**
 * Picked from the roster's props, so that the types stay the same when `card` is spread into a
 * card.
 */
interface TeammateCardProps extends Pick<RosterProps, 'canAssign' | 'onTalk' | 'onAction' | 'onChange'> {
  teammate: Teammate
  /** When its queued work begins. Null if it has none. */
  beginning: string | null
  statuses: ReturnType<typeof useToolStatuses>
}

/**
 * `memo` compares props by identity. A card is skipped on a new render only if its teammate
 * object, the statuses and the callbacks are the same ones as before, so a parent that makes new
 * callbacks each time undoes the saving.
 */
const TeammateCard = memo(function TeammateCard({
  teammate,
  beginning,
  statuses,
  canAssign,
  onTalk,
  onAction,
  onChange,
}: TeammateCardProps) {
  const { id, name, roleTitle, assignment, tools, pairedMemberName } = teammate
  // The partner for the current work comes before the teammate's usual one. With neither, the card
  // says "Unassigned".
  const pairedWith = assignment?.pairedWith ?? pairedMemberName
  // Has to match `tools` index by index, as the chips below are looked up that way.
  const chips = chipsFor(tools, statuses)
  // Without an assignment the card says "Waiting for work" and shows a dash for the place; an
  // empty project or stage name gets a dash as well. The column headings are hidden from screen
  // readers, which is why each card repeats their words.
  return (
    <li aria-label={name} className={styles.card}>
      <div className={styles.who}>
        <Avatar name={name} kind="agent" size="lg" aria-hidden />
        <div className={styles.words}>
          <h3 title={name} className={styles.name}>
            {onChange ? (
              <button
                type="button"
                aria-label={`Change ${name}`}
                className={styles.change}
                onClick={() => onChange(teammate)}
              >
                {name}
              </button>
            ) : (
              name
            )}
          </h3>
          <p title={roleTitle} className={styles.second}>
            {roleTitle}
          </p>
        </div>
      </div>
      <div className={styles.status}>
        <StatusPill {...statusPillOf(teammate)} />
      </div>
      <div className={styles.on}>
        <p title={assignment?.text} className={assignment ? styles.text : styles.idle}>
          {assignment?.text ?? 'Waiting for work'}
        </p>
        {beginning && <p className={styles.beginning}>{beginning}</p>}
        {tools.length > 0 && (
          <div className={styles.tools}>
            {tools.map((tool, index) => (
              <ToolChip key={tool} {...chips[index]!} label={shortToolName(tool)} />
            ))}
          </div>
        )}
      </div>
      <div className={styles.place}>
        <span className={styles.unseen}>Project and stage: </span>
        {assignment ? (
          <>
            <p title={assignment.projectName} className={styles.project}>
              {assignment.projectName || '—'}
            </p>
            <p title={assignment.stageName} className={styles.second}>
              {assignment.stageName || '—'}
            </p>
          </>
        ) : (
          '—'
        )}
      </div>
      <p title={pairedWith ?? undefined} className={cx(styles.paired, !pairedWith && styles.nobody)}>
        <span className={styles.unseen}>Paired </span>
        <span className={styles.with}>with </span>
        {pairedWith ?? 'Unassigned'}
      </p>
      <div className={styles.actions}>
        <Button
          id={talkButtonId(id)}
          variant="ghost"
          aria-label={`Talk with ${name}`}
          onClick={() => onTalk(teammate)}
        >
          Talk
        </Button>
        <ActionButton
          teammate={teammate}
          hasQueuedWork={beginning !== null}
          canAssign={canAssign}
          onAction={onAction}
        />
      </div>
    </li>
  )
})

/** These change who works on what, which reviewers may not do. */
const NEEDS_PERMISSION: readonly Action[] = ['assign', 'pause', 'resume']

interface ActionButtonProps extends Pick<TeammateCardProps, 'teammate' | 'canAssign' | 'onAction'> {
  /** Work that begins by itself. */
  hasQueuedWork: boolean
}

/**
 * Offers a single action, chosen from the teammate's state, and renders nothing for one that
 * `ACTION` doesn't list.
 */
function ActionButton({ teammate, hasQueuedWork, canAssign, onAction }: ActionButtonProps) {
  // Belongs to this one button, so a running action on one card leaves the others usable. As a
  // hook it has to come before the early return.
  const [busy, setBusy] = useState(false)
  // Being paused wins: a paused teammate whose primary action is 'assign' gets 'resume'.
  const action: Action = teammate.paused ? 'resume' : teammate.primaryAction
  // A newer service may know actions that this application doesn't.
  if (!ACTION[action]) return null

  // A refused action stays visible but disabled, with a title that says who may do it.
  const isRefused = NEEDS_PERMISSION.includes(action) && !canAssign
  // Decides how much the button stands out. 'assign' is primary for a teammate with nothing
  // queued, but secondary once work is queued, since that begins without the user. 'resume' is
  // primary in either case.
  const needsUser = action === 'resume' || (action === 'assign' && !hasQueuedWork)
  return (
    <Button
      variant={needsUser ? 'primary' : 'secondary'}
      icon={ACTION[action].icon}
      loading={busy}
      disabled={isRefused}
      title={isRefused ? 'Product builders and admins assign work.' : undefined}
      onClick={async () => {
        setBusy(true)
        // Waits for the parent to finish, so the button can't be seen as idle while the action
        // still runs.
        await onAction(teammate, action)
        setBusy(false)
      }}
      className={styles.help}
    >
      {ACTION[action].label}
    </Button>
  )
}
