/** Code or commands that the user can copy. The lines of a diff are colored. */
import { Check, Copy } from 'lucide-react'
import { useCopied } from '../../../ui/data'
import { Button, Terminal, TerminalLine, type TermTone } from '../../../ui/kit'
import styles from './code.module.css'

interface CodeProps {
  text: string
  title: string
}

export const Code = ({ text, title }: CodeProps) => (
  <Terminal title={title} actions={<CopyButton text={text} />} className={styles.code}>
    {text.split('\n').map((line, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: a line is its place
      <TerminalLine key={index} tone={toneOf(line)}>
        {line || ' '}
      </TerminalLine>
    ))}
  </Terminal>
)

/** The color of a line, if it is one of a unified diff. Its lines with the files' names ("+++", "---") stay plain. */
export function toneOf(line: string): TermTone {
  if (line.startsWith('@@')) return 'muted'
  if (line.startsWith('+') && !line.startsWith('+++')) return 'success'
  return line.startsWith('-') && !line.startsWith('---') ? 'error' : 'text'
}

export function CopyButton({ text }: { text: string }) {
  const { copied, copy } = useCopied()
  return (
    <Button size="sm" variant="ghost" icon={copied ? Check : Copy} onClick={() => copy(text)}>
      {copied ? 'Copied' : 'Copy'}
    </Button>
  )
}
