/** What somebody has written, with the addresses in it to click: they open in the user's browser. */
import { Fragment, type ReactNode } from 'react'
import styles from './linked-text.module.css'

/** Without the sign that ends a sentence, or a bracket or quote around it; with the brackets that it has itself. */
const ADDRESS =
  /(https?:\/\/(?:[^\s<>"“”„»()]|\([^\s<>"()]*\))*(?:[^\s<>"“”„»'’.,:;!?…()\]]|\([^\s<>"()]*\)))/i

interface LinkedTextProps {
  text: string
  /** How the rest is drawn. */
  rest?: (text: string) => ReactNode
}

export const LinkedText = ({ text, rest = part => part }: LinkedTextProps) =>
  text.split(ADDRESS).map((part, index) =>
    index % 2 ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: a part is its place in the text
      <a key={index} href={part} target="_blank" rel="noreferrer" className={styles.link}>
        {part}
      </a>
    ) : (
      // biome-ignore lint/suspicious/noArrayIndexKey: a part is its place in the text
      <Fragment key={index}>{rest(part)}</Fragment>
    ),
  )
