/** The lines of code that a finding is about. */
import styles from './finding-card.module.css'

/** Only excerpts up to this length get line numbers. Longer ones are a tool’s output, and no lines of the file. */
const MOST_NUMBERED = 3

interface CodeBlockProps {
  /** The number that the first line has in its file. Null: unknown. */
  firstLine: number | null
  children: string
}

export function CodeBlock({ firstLine, children }: CodeBlockProps) {
  const lines = children.split('\n')
  const isNumbered = firstLine !== null && lines.length <= MOST_NUMBERED
  return (
    <pre className={styles.code}>
      {lines.map((line, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a line is its place
        <code key={index} className={styles.line}>
          {isNumbered && <span className={styles.number}>{firstLine + index}</span>}
          {line || ' '}
        </code>
      ))}
    </pre>
  )
}
