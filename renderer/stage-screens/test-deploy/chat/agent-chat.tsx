/** The conversation with the agent about the deployment. Its field is always there, at the foot of the rail. */
import { Rocket, Square } from 'lucide-react'
import { useRef, useState } from 'react'
import type { Stage08Phase } from '../../../../main/stages/test-deploy/records'
import { Button, Foot, Loading, useFollowing } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { Elapsed, OnlineButton, useStageAgent } from '../../common'
import { hasToWait } from '../actions'
import type { LoadedStage08 } from '../use-stage08'
import styles from './chat.module.css'
import { Composer } from './composer'
import { Messages } from './messages'
import { deployHint, examplesFor } from './words'

interface AgentChatProps {
  handle: LoadedStage08
  /** The conversation is shown, above its field. Otherwise only the field is. */
  open: boolean
  /** Shows the conversation, as when a message is sent while it is hidden. */
  onOpen: () => void
}

export function AgentChat({ handle, open, onOpen }: AgentChatProps) {
  const { messages, working, undeployed } = handle.state.agent
  // Kept in this component alone, and not stored as other drafts are: secrets may be among what is typed.
  const [draft, setDraft] = useState('')
  const field = useRef<HTMLTextAreaElement>(null)
  const { end, follow } = useFollowing(`${messages.at(-1)?.id} ${working?.trail.join('\n')}`)
  const isEmpty = messages.length === 0 && !working
  return (
    <>
      {/* Hidden, and not taken away, so that values typed into its forms stay. */}
      <div
        hidden={!open}
        role="log"
        aria-label="Conversation with the agent"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reached with the keyboard
        tabIndex={0}
        ref={end.bodyRef}
        onScroll={end.onBodyScroll}
        className={styles.scroller}
      >
        {isEmpty ? (
          <Beginning
            handle={handle}
            onPick={example => {
              setDraft(example)
              field.current?.focus()
            }}
          />
        ) : (
          <Messages handle={handle} />
        )}
      </div>
      <Foot aria-label="Agent">
        {working && <AtWork handle={handle} working={working} />}
        {undeployed && !working && <Undeployed handle={handle} />}
        <Composer
          handle={handle}
          field={field}
          text={draft}
          onChange={setDraft}
          onSent={() => {
            setDraft('')
            follow(true)
            onOpen()
          }}
        />
      </Foot>
    </>
  )
}

interface BeginningProps {
  handle: LoadedStage08
  onPick: (example: string) => void
}

/** Stands in the place of the conversation before there is one: what the agent can do, with examples to pick. */
function Beginning({ handle, onPick }: BeginningProps) {
  const { product } = useStageAgent()
  return (
    <div className={styles.beginning}>
      <p>
        Ask about this deployment or request a change. {product} edits the code (Plovin commits and pushes it
        to the deploy branch) and changes the setup; it asks you for the variables it needs.
      </p>
      <StageActionsGuard allow="canDeploy" className={styles.examples}>
        <div className={styles.examples}>
          {examplesFor(handle.state.route).map(example => (
            <Button
              key={example}
              size="sm"
              disabled={hasToWait(handle) || handle.state.working !== null}
              onClick={() => onPick(example)}
            >
              {example}
            </Button>
          ))}
        </div>
      </StageActionsGuard>
    </div>
  )
}

interface AtWorkProps {
  handle: LoadedStage08
  working: NonNullable<LoadedStage08['state']['agent']['working']>
}

/** What the agent does right now. It stands next to the field, so that its “Stop” never scrolls out of sight. */
function AtWork({ handle, working: { activity, since } }: AtWorkProps) {
  const { name } = useStageAgent()
  return (
    <div className={styles.now}>
      <Loading title={activity} className={styles.activity}>
        <span className={styles.cut}>{activity || `${name} is working…`}</span>
      </Loading>
      <span className={styles.time}>
        <Elapsed since={since} />
      </span>
      <StageActionsGuard allow="canDeploy">
        <Button
          size="sm"
          icon={Square}
          disabled={handle.isUnavailable || activity === 'Stopping…'}
          onClick={handle.agentStop}
        >
          Stop
        </Button>
      </StageActionsGuard>
    </div>
  )
}

/** Only in these phases is “Deploy the changes” the primary button. In others, one in the top bar is, and deploys the changes as well. */
const PHASES_TO_LEAD_IN: readonly Stage08Phase[] = ['failed', 'live', 'approved']

/** Offers to deploy what the conversation has changed. */
const Undeployed = ({ handle }: { handle: LoadedStage08 }) => (
  <div className={styles.now}>
    <p className={styles.hint}>{deployHint(handle.state)}</p>
    <StageActionsGuard allow="canDeploy">
      <OnlineButton
        size="sm"
        variant={PHASES_TO_LEAD_IN.includes(handle.state.phase) ? 'primary' : 'secondary'}
        icon={Rocket}
        disabled={hasToWait(handle) || handle.state.working !== null}
        onClick={handle.agentDeploy}
      >
        Deploy the changes
      </OnlineButton>
    </StageActionsGuard>
  </div>
)
