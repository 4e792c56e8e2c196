/** The pane of a finished design, with three tabs: its screens, the flows through them, and DESIGN.md. */
import { Import, Plus, RefreshCw, RotateCcw } from 'lucide-react'
import type { ShownScreen } from '../../../../main/stages/design/screen-flow/records'
import type { ChangeRequest } from '../../../library/comments'
import { capitalized } from '../../../ui/format'
import { Button, Tabs } from '../../../ui/kit'
import { Pane, PaneBody } from '../../common'
import type { LoadedStage04 } from '../use-stage04'
import type { Thumbnails } from '../use-thumbnails'
import { designToolOf, redoing, unitOf } from '../words'
import { DesignMd } from './design-md'
import { Flows } from './flows'
import styles from './panel.module.css'
import { ScreenCard } from './screen-card'
import { WorkingStrip } from './working-strip'

export type Tab = 'screens' | 'flows' | 'design'

interface ScreensPanelProps {
  handle: LoadedStage04
  tab: Tab
  /**
   * The open tab is held by the parent: a click only reports here, and the body changes once `tab`
   * comes back with the new value.
   */
  onTab: (tab: Tab) => void
  /**
   * Pictures are looked up by the `nodeId` of a screen, not by its `id`. A screen without an entry
   * gets null.
   */
  thumbnails: Thumbnails
  /** Ids of the screens that are selected to be drawn anew. */
  selected: readonly string[]
  /**
   * Takes the whole new selection, not just the id that has changed.
   */
  onSelected: (ids: string[]) => void
  editable: boolean
  onOpenScreen: (screen: ShownScreen) => void
  onAdd: () => void
  /**
   * Can be called with nothing selected too: the button stays enabled then, and its tooltip says
   * that everything would be regenerated.
   */
  onRegenerate: () => void
  onReimport: () => void
  /** Lets comments on DESIGN.md be sent to the agent. Null: the agent can’t change the design. */
  changeRequest: ChangeRequest | null
}

export function ScreensPanel(props: ScreensPanelProps) {
  const { handle, tab, onTab, thumbnails, selected, onSelected, editable, onOpenScreen, changeRequest } =
    props
  const { state } = handle
  const { screens, flows, mode } = state
  // Names both the pane and its first tab, in the plural of whatever unit this design is made of.
  const title = capitalized(unitOf(state).many)
  // Builds a new array and leaves the old one alone. A selected id is dropped, another one is put
  // at the end, so the order is that of selecting: from a and b, toggling a gives b, and toggling
  // a once more gives b, a.
  const toggle = (id: string) =>
    onSelected(selected.includes(id) ? selected.filter(other => other !== id) : [...selected, id])
  return (
    <Pane aria-label={title}>
      <Tabs
        tabs={[
          { id: 'screens', label: title, count: screens.length },
          { id: 'flows', label: 'Flows', count: flows.length },
          { id: 'design', label: 'DESIGN.md' },
        ]}
        value={tab}
        onChange={onTab}
        label="Screen flow"
        className={styles.tabs}
        actions={tab === 'screens' && <PanelActions {...props} />}
      />
      {state.working && <WorkingStrip handle={handle} />}
      {tab === 'screens' && (
        <PaneBody>
          <div className={styles.grid}>
            {screens.map(screen => (
              <ScreenCard
                key={screen.id}
                screen={screen}
                view={state}
                thumbnail={thumbnails[screen.nodeId] ?? null}
                selected={selected.includes(screen.id)}
                // What no agent has listed as a screen can’t be drawn anew as one.
                selectable={editable && mode !== 'import' && screen.doubt !== 'unlisted'}
                busy={redoing(state, screen)}
                onToggle={() => toggle(screen.id)}
                onOpen={() => onOpenScreen(screen)}
              />
            ))}
          </div>
        </PaneBody>
      )}
      {tab === 'flows' && (
        <PaneBody label="Flows">
          <Flows view={state} thumbnails={thumbnails} onOpenScreen={onOpenScreen} />
        </PaneBody>
      )}
      {tab === 'design' && (
        <PaneBody label="DESIGN.md">
          <DesignMd view={state} changeRequest={changeRequest} />
        </PaneBody>
      )}
    </Pane>
  )
}

/**
 * Shown on the tab of screens only. An imported design can be synced or imported again; one that
 * an agent draws can be synced, be given another screen or have screens regenerated.
 */
function PanelActions({ handle, selected, editable, onAdd, onRegenerate, onReimport }: ScreensPanelProps) {
  // `pending` holds back Sync alone. While a sync is running, its button is loading rather than
  // disabled; otherwise it is off when the design isn’t editable or something is pending.
  const { state, pending, syncing, sync } = handle
  const { one, many } = unitOf(state)
  // Spread first into each button, so that a prop written after it wins: Sync replaces `disabled`
  // with a condition of its own, the other buttons keep this one.
  const buttonProps = { size: 'sm', variant: 'ghost', disabled: !editable } as const
  return (
    <>
      <Button
        {...buttonProps}
        icon={RefreshCw}
        loading={syncing}
        disabled={!syncing && (!editable || pending)}
        title={`Read the ${many} and thumbnails again from ${designToolOf(state)} (after editing there)`}
        onClick={sync}
      >
        Sync
      </Button>
      {state.mode === 'import' ? (
        <Button {...buttonProps} icon={Import} onClick={onReimport}>
          Import again…
        </Button>
      ) : (
        <>
          <Button {...buttonProps} icon={Plus} onClick={onAdd}>
            Add {one}
          </Button>
          <Button
            {...buttonProps}
            icon={RotateCcw}
            title={selected.length ? undefined : `Regenerate every ${one}, or select the ones to redo`}
            onClick={onRegenerate}
          >
            Regenerate selected{selected.length > 0 && ` (${selected.length})`}
          </Button>
        </>
      )}
    </>
  )
}
