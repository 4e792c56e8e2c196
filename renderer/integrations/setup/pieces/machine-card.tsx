/** The card of a machine that is reached over ssh: its login, whether it answered, and buttons to edit or remove it. */
import { Pencil, RefreshCw, Server, Trash2 } from 'lucide-react'
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react'
import { Button, Icon } from '../../../ui/kit'
import type { McpToolController } from '../../controllers/mcp-tool'
import styles from './machine-card.module.css'
import { Note } from './note'
import type { SavedLogin } from './ssh-login'
import { BreakableText } from './text'

interface Machine extends SavedLogin {
  /** Null: it hasn't been checked yet. */
  reachable: boolean | null
  error: string | null
  /** What the error is likely to come from, as sentences for the user. */
  causes: readonly string[]
  /** A check of this machine is still running. */
  checking: boolean
}

interface MachineCardProps {
  machine: Machine
  /** Names the card for screen readers. */
  label: string
  name?: string
  /** What the login may be used for, as "Read-only". */
  access?: string | null
  /** What the machine has answered, shown while it is reachable. */
  answer: string
  tool: Pick<McpToolController, 'busy' | 'checking' | 'detect' | 'configure'>
  /** Another machine is being edited, so this one can't be. */
  locked?: boolean
  onEdit: () => void
  /** The input for `tool.configure` that removes the machine. */
  removal: unknown
  /** Asked before the machine is removed. */
  question: ReactNode
}

export function MachineCard(props: MachineCardProps) {
  const { machine, label, name, access, answer } = props
  const { user, host, port } = machine
  const [asksToRemove, setAsksToRemove] = useState(false)
  const shownPort = port === 22 ? '' : `:${port}`
  const login = loginText(machine)
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form's fields
    <div role="group" aria-label={label} className={styles.card}>
      <div className={styles.head}>
        <Icon icon={Server} className={styles.icon} />
        <div className={styles.words}>
          {name && <p className={styles.name}>{name}</p>}
          <p className={styles.address}>
            <BreakableText text={`${user}@${host}${shownPort}`} />
          </p>
          <p className={styles.login}>{access ? `${login} · ${access}` : login}</p>
          <LastCheck machine={machine} answer={answer} />
        </div>
      </div>
      {asksToRemove ? (
        <RemovalQuestion {...props} onClose={() => setAsksToRemove(false)} />
      ) : (
        <CardActions {...props} onRemove={() => setAsksToRemove(true)} />
      )}
    </div>
  )
}

function loginText({ auth, keyPath, passphrase }: Machine): string {
  if (auth === 'agent') return 'SSH agent'
  return `${keyPath ?? 'Key file'}${passphrase ? ' · passphrase saved' : ''}`
}

function LastCheck({ machine, answer }: Pick<MachineCardProps, 'machine' | 'answer'>) {
  const { reachable, checking, error, causes } = machine
  if (reachable) return <p className={styles.answer}>{answer}</p>
  if (reachable === null) return <p className={styles.login}>{checking ? 'Checking…' : 'Not checked yet.'}</p>
  return (
    <Note tone="warning">
      {error ?? 'Didn’t answer.'}
      {causes.length > 0 && (
        <ul className={styles.causes}>
          {causes.map(cause => (
            <li key={cause}>{cause}</li>
          ))}
        </ul>
      )}
    </Note>
  )
}

interface RemovalQuestionProps extends Pick<MachineCardProps, 'tool' | 'removal' | 'question'> {
  onClose: () => void
}

function RemovalQuestion({ tool, removal, question, onClose }: RemovalQuestionProps) {
  async function remove() {
    if (await tool.configure(removal)) onClose()
  }
  return (
    <>
      <p className={styles.question}>{question}</p>
      <div className={styles.actions}>
        <Button
          variant="danger"
          size="sm"
          icon={Trash2}
          loading={tool.busy === 'configure'}
          disabled={tool.busy !== null && tool.busy !== 'configure'}
          onClick={remove}
        >
          Remove
        </Button>
        <Button variant="ghost" size="sm" disabled={tool.busy !== null} onClick={onClose}>
          Cancel
        </Button>
      </div>
    </>
  )
}

interface CardActionsProps extends Pick<MachineCardProps, 'machine' | 'tool' | 'locked' | 'onEdit'> {
  onRemove: () => void
}

function CardActions({ machine, tool, locked = false, onEdit, onRemove }: CardActionsProps) {
  const isBusy = tool.busy !== null
  return (
    <div className={styles.ghosts}>
      <Button variant="ghost" size="sm" icon={Pencil} disabled={isBusy || locked} onClick={onEdit}>
        Edit
      </Button>
      {!machine.reachable && (
        <Button
          variant="ghost"
          size="sm"
          icon={RefreshCw}
          loading={tool.checking || machine.checking}
          disabled={isBusy}
          onClick={tool.detect}
        >
          Check again
        </Button>
      )}
      <Button variant="ghost" size="sm" icon={Trash2} disabled={isBusy || locked} onClick={onRemove}>
        Remove
      </Button>
    </div>
  )
}

/** Reads the tool's status again if some machines were still being checked when the last answer came. */
export function useFollowUp(
  machines: readonly Pick<Machine, 'checking'>[],
  tool: Pick<McpToolController, 'status' | 'busy' | 'checking' | 'detect'>,
) {
  const { status, busy } = tool
  const readAgain = useEffectEvent(() => {
    const isWaiting = machines.some(({ checking }) => checking)
    if (isWaiting && busy === null && !tool.checking) void tool.detect()
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each status, and when an operation has ended
  useEffect(() => readAgain(), [status, busy])
}

interface MachineSectionProps {
  title: string
  aside?: ReactNode
  children: ReactNode
}

/** A section below the steps of a tool, for its machines. */
export const MachineSection = ({ title, aside, children }: MachineSectionProps) => (
  <section aria-label={title} className={styles.section}>
    <header className={styles.heading}>
      <h4 className={styles.name}>{title}</h4>
      {aside}
    </header>
    {children}
  </section>
)
