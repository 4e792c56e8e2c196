/** Paths, addresses and links in a narrow panel. */
import { ExternalLink as Outward } from 'lucide-react'
import { type ComponentProps, Fragment } from 'react'
import { Icon } from '../../../ui/kit'
import styles from './text.module.css'

/** Wraps after its slashes. */
export function BreakableText({ text }: { text: string }) {
  const parts = text.split('/')
  return (
    <code className={styles.code}>
      {parts.map((part, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a part is its place in the text
        <Fragment key={at}>
          {part}
          {at < parts.length - 1 && (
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
  /** Beside other words, the link needs no mark of its own. */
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
