/** Paths, addresses and links, as the narrow panels show them. */
import { ExternalLink as Outward } from 'lucide-react'
import { type ComponentProps, Fragment } from 'react'
import { Icon } from '../../../ui/kit'
import styles from './text.module.css'

/** Monospaced text that can wrap after each slash. */
export function BreakableText({ text }: { text: string }) {
  const parts = text.split('/')
  return (
    <code className={styles.code}>
      {parts.map((part, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a part is its place in the text
        <Fragment key={index}>
          {part}
          {index < parts.length - 1 && (
            <>
              /<wbr />
            </>
          )}
        </Fragment>
      ))}
    </code>
  )
}

interface ExternalLinkProps extends ComponentProps<'a'> {
  /** Shows the icon for a link to a browser. Links within a sentence do without. */
  marked?: boolean
}

export function ExternalLink({ marked = false, children, ...link }: ExternalLinkProps) {
  return (
    <a {...link} target="_blank" rel="noreferrer" className={styles.link}>
      {children}
      {marked && <Icon icon={Outward} size={12} className={styles.mark} />}
    </a>
  )
}
