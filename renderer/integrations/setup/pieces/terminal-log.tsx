/** The command that runs for a tool, its output, and how it ended. */
import { Check, LoaderCircle, X } from 'lucide-react'
import { keepInView, StatusPill, Terminal, TerminalLine, useStickToEnd } from '../../../ui/kit'
import type { TerminalSession } from '../../controllers/terminal'
import styles from './terminal-log.module.css'

/**
 * Draws one terminal session from its command, lines and exit, and draws nothing while there is no
 * command. A missing exit means that the command still runs; a present one gives the coloured
 * pill, with a dash where it has no code. The command is also the key, so a different command
 * starts with a fresh terminal.
 */
export function TerminalLog({ session: { command, lines, exit } }: { session: TerminalSession }) {
  // Follows the id of the newest line, or 0 before the first. The hook has to stay above the early
  // return, since React needs the same hooks on each render.
  const stickToEnd = useStickToEnd(lines.at(-1)?.id ?? 0)
  if (!command) return null
  return (
    <Terminal
      {...stickToEnd}
      key={command}
      ref={keepInView}
      title={`$ ${command}`}
      live={!exit}
      meta={
        exit ? (
          <StatusPill
            tone={exit.ok ? 'success' : 'danger'}
            icon={exit.ok ? Check : X}
            label={`exit ${exit.code ?? '—'}`}
          />
        ) : (
          <StatusPill tone="accent" icon={LoaderCircle} spin label="Running" />
        )
      }
      bodyClassName={styles.body}
    >
      {lines.length === 0 && (
        <TerminalLine tone="muted">{exit ? 'No output.' : 'Waiting for output…'}</TerminalLine>
      )}
      {lines.map(({ id, text }) => (
        <TerminalLine key={id}>{text || ' '}</TerminalLine>
      ))}
    </Terminal>
  )
}
