/** The conversation about the deployment: requests by the user or the application itself, and the agent's replies. */
import { GitCommitHorizontal, Settings } from 'lucide-react'
import { memo } from 'react'
import type {
  AgentCommit,
  DeployChatMessage,
  SetupChangeRow,
} from '../../../../main/stages/test-deploy/records'
import { counted, formatPartCost } from '../../../ui/format'
import { cx, Icon, Terminal, TerminalLine } from '../../../ui/kit'
import { Ago, Code, modelName, shortSha, useStageAgent } from '../../common'
import { SetupChange } from '../diagnosis/fixes'
import type { LoadedStage08 } from '../use-stage08'
import styles from './chat.module.css'
import { Variables } from './variables'
import { TAG, whereCommitIs } from './words'

export function Messages({ handle }: { handle: LoadedStage08 }) {
  const { messages, working } = handle.state.agent
  const { product } = useStageAgent()
  return (
    <ol className={styles.messages}>
      {messages.map(message => (
        <li
          key={message.id}
          className={cx(styles.message, message.from === 'user' && !message.by && styles.own)}
        >
          {message.from === 'user' ? (
            <Request message={message} />
          ) : (
            <>
              <Reply message={message} product={product} />
              <LeftToUser handle={handle} message={message} />
            </>
          )}
        </li>
      ))}
      {working && working.trail.length > 0 && (
        <li>
          <Terminal label="What the agent does">
            {working.trail.map((line, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: lines may be alike
              <TerminalLine key={index} title={line} className={styles.line}>
                {line}
              </TerminalLine>
            ))}
          </Terminal>
        </li>
      )}
    </ol>
  )
}

interface MessageProps {
  message: DeployChatMessage
}

const Request = memo(function Request({ message: { by, at, text } }: MessageProps) {
  return (
    <>
      <p className={styles.caption}>
        {by ? 'Plovin · fix automatically' : 'You'} · <Ago at={at} />
      </p>
      <p className={by ? styles.asked : styles.bubble}>{text}</p>
    </>
  )
})

/** What the agent can't do by itself, and leaves to the user: changes of the setup, variables, and commands for the test host. */
function LeftToUser({ handle, message }: MessageProps & { handle: LoadedStage08 }) {
  const { suggested, variables = [], commands = [] } = message
  return (
    <>
      {suggested && <SuggestedSetup handle={handle} setup={suggested} />}
      <Variables handle={handle} variables={variables} />
      {commands.length > 0 && <Code title="On the test host" text={commands.join('\n')} />}
    </>
  )
}

/** Replies never change, so `memo` spares drawing them again with every line that a running deployment prints. */
const Reply = memo(function Reply({ message, product }: MessageProps & { product: string }) {
  const { model, kind = 'answer', at, costUsd, text, change } = message
  const { label, tone } = TAG[kind]
  return (
    <>
      <p className={styles.caption}>
        <strong>{model ? modelName(model) : product}</strong>{' '}
        <span data-tone={tone} className={styles.tag}>
          {label}
        </span>{' '}
        · <Ago at={at} />
        {costUsd ? ` · ${formatPartCost(costUsd)}` : null}
      </p>
      <p className={cx(styles.text, kind === 'failed' && styles.failed)}>{text}</p>
      {change && change.setup.length > 0 && <SetupRows rows={change.setup} />}
      {change?.commit && <Commit commit={change.commit} />}
    </>
  )
})

const SetupRows = ({ rows }: { rows: readonly SetupChangeRow[] }) => (
  <section aria-label="Setup changed" className={styles.box}>
    <h4 className={styles.boxTitle}>
      <Icon icon={Settings} size={13} />
      Setup changed
    </h4>
    <dl className={styles.rows}>
      {rows.map(({ field, before, after }) => (
        <div key={field}>
          <dt>{field}</dt>
          <dd>
            <del>{before}</del> → {after}
          </dd>
        </div>
      ))}
    </dl>
  </section>
)

function Commit({ commit }: { commit: AgentCommit }) {
  const { sha, subject, files, additions, deletions, pushed } = commit
  return (
    <div className={styles.box}>
      <p className={styles.commit}>
        <Icon icon={GitCommitHorizontal} size={13} />
        <code>{shortSha(sha)}</code>
        <span title={subject} className={styles.cut}>
          {subject}
        </span>
      </p>
      <p className={cx(styles.place, !pushed && styles.unpushed)}>
        {counted(files, 'file')} · +{additions} −{deletions} · {whereCommitIs(commit)}
      </p>
    </div>
  )
}

interface SuggestedSetupProps {
  handle: LoadedStage08
  setup: NonNullable<DeployChatMessage['suggested']>
}

/**
 * Changes of the setup that the agent may not make by itself, as moving the deployment to another address: strangers may have written
 * part of what it has read. The user can apply them here.
 */
const SuggestedSetup = ({ handle, setup }: SuggestedSetupProps) => (
  <section aria-label="Suggested for the setup" className={styles.box}>
    <h4 className={styles.boxTitle}>
      <Icon icon={Settings} size={13} />
      Suggested for the setup
    </h4>
    <SetupChange handle={handle} setup={setup} config={handle.state.config} />
  </section>
)
