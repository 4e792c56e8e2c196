/** Sets the commands in a sentence apart, so that people see what to type and can copy it. */
import { Children, type ReactNode } from 'react'
import styles from './commands.module.css'

/** As in: run “git merge origin/main”. */
const COMMAND = /“(git [^”]+)”/

export const Command = ({ children }: { children: ReactNode }) => (
  <code className={styles.command}>{children}</code>
)

/** What isn't a text stays as it is. */
export const withCommands = (content: ReactNode): ReactNode =>
  Children.map(content, part => (typeof part === 'string' ? commandsIn(part) : part))

const commandsIn = (text: string): ReactNode[] =>
  text.split(COMMAND).map((part, index) => {
    // Splitting by a pattern with a group keeps what the group has matched: every second part is a command.
    const isCommand = index % 2 === 1
    // biome-ignore lint/suspicious/noArrayIndexKey: a part is its place in the text
    return isCommand ? <Command key={index}>{part}</Command> : part
  })
