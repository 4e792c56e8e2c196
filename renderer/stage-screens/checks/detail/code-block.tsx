/** The lines of code that a finding is about. */
import styles from './finding-card.module.css'

/** A longer excerpt is a tool’s output, whose lines aren’t those of the file. */
const NUMBERED = 3

interface CodeBlockProps {
  /** The number of its first line. */
  first: number | null
  children: string
}

export function CodeBlock({ first, children }: CodeBlockProps) {
  const lines = children.split('\n')
  const numbered = first !== null && lines.length <= NUMBERED
  return (
    <pre className={styles.code}>
      {lines.map((line, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a line is its place
        <code key={index} className={styles.line}>
          {numbered && <span className={styles.number}>{first + index}</span>}
          {line || ' '}
        </code>
      ))}
    </pre>
  )
}
