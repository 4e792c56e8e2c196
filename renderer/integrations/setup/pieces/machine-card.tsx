/** A machine that is kept with its login: whether it answered, and the ways to change or remove it. */
import { Pencil, RefreshCw, Server, Trash2 } from 'lucide-react'
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react'
import { Button, Icon } from '../../../ui/kit'
import type { McpToolController } from '../../controllers/mcp-tool'
import styles from './machine-card.module.css'
import { Note } from './note'
import type { SavedLogin } from './ssh-login'
import { BreakableText } from './text'

interface Machine extends SavedLogin {
  /** Null: not checked yet. */
  reachable: boolean | null
  error: string | null
  /** Likely ones. */
  causes: readonly string[]
  /** The check may take long. */
  checking: boolean
}

interface MachineCardProps {
  machine: Machine
  /** For assistive technology. */
  label: string
  name?: string
  /** What else is to be known of the login. */
  access?: string | null
  /** What a machine that is reachable has said. */
  answer: string
  tool: Pick<McpToolController, 'busy' | 'checking' | 'detect' | 'configure'>
  /** Another one is being edited. */
  locked?: boolean
  onEdit: () => void
  /** What is sent to remove it, and what is said before. */
  removal: unknown
  question: ReactNode
}

export function MachineCard(props: MachineCardProps) {
  const { machine, label, name, access, answer, tool, locked = false, removal, question } = props
  const { user, host, port, auth, keyPath, passphrase, reachable, error, causes } = machine
  const [removing, setRemoving] = useState(false)
  const busy = tool.busy !== null
  const login =
    auth === 'agent' ? 'SSH agent' : `${keyPath ?? 'Key file'}${passphrase ? ' · passphrase saved' : ''}`
  async function remove() {
    if (await tool.configure(removal)) setRemoving(false)
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form's fields
    <div role="group" aria-label={label} className={styles.card}>
      <div className={styles.head}>
        <Icon icon={Server} className={styles.icon} />
        <div className={styles.words}>
          {name && <p className={styles.name}>{name}</p>}
          <p className={styles.address}>
            <BreakableText text={`${user}@${host}${port === 22 ? '' : `:${port}`}`} />
          </p>
          <p className={styles.login}>{access ? `${login} · ${access}` : login}</p>
          {reachable ? (
            <p className={styles.answer}>{answer}</p>
          ) : reachable === null ? (
            <p className={styles.login}>{machine.checking ? 'Checking…' : 'Not checked yet.'}</p>
          ) : (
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
          )}
        </div>
      </div>
      {removing ? (
        <>
          <p className={styles.question}>{question}</p>
          <div className={styles.actions}>
            <Button
              variant="danger"
              size="sm"
              icon={Trash2}
              loading={tool.busy === 'configure'}
              disabled={busy && tool.busy !== 'configure'}
              onClick={remove}
            >
              Remove
            </Button>
            <Button variant="ghost" size="sm" disabled={busy} onClick={() => setRemoving(false)}>
              Cancel
            </Button>
          </div>
        </>
      ) : (
        <div className={styles.ghosts}>
          <Button variant="ghost" size="sm" icon={Pencil} disabled={busy || locked} onClick={props.onEdit}>
            Edit
          </Button>
          {!reachable && (
            <Button
              variant="ghost"
              size="sm"
              icon={RefreshCw}
              loading={tool.checking || machine.checking}
              disabled={busy}
              onClick={tool.detect}
            >
              Check again
            </Button>
          )}
          <Button
            variant="ghost"
            size="sm"
            icon={Trash2}
            disabled={busy || locked}
            onClick={() => setRemoving(true)}
          >
            Remove
          </Button>
        </div>
      )}
    </div>
  )
}

/** Asks again for what wasn’t known yet when the status came. */
export function useFollowUp(
  machines: readonly Pick<Machine, 'checking'>[],
  {
    status,
    busy,
    checking: asking,
    detect,
  }: Pick<McpToolController, 'status' | 'busy' | 'checking' | 'detect'>,
) {
  const follow = useEffectEvent(() => {
    if (busy === null && !asking && machines.some(({ checking }) => checking)) void detect()
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each status, and when an operation has ended
  useEffect(() => follow(), [status, busy])
}

interface MachineSectionProps {
  title: string
  aside?: ReactNode
  children: ReactNode
}

/** Below the steps of a tool. */
export const MachineSection = ({ title, aside, children }: MachineSectionProps) => (
  <section aria-label={title} className={styles.section}>
    <header className={styles.heading}>
      <h4 className={styles.name}>{title}</h4>
      {aside}
    </header>
    {children}
  </section>
)
