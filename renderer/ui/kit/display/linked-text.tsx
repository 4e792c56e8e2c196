/** What somebody has written, with the addresses in it to click: they open in the user's browser. */
import { Fragment, type ReactNode } from 'react'
import styles from './linked-text.module.css'

/**
 * A web address within a text. The sign that ends a sentence doesn't belong to it, nor does a bracket or a quote around it, but
 * brackets within the address do.
 */
const ADDRESS =
  /(https?:\/\/(?:[^\s<>"“”„»()]|\([^\s<>"()]*\))*(?:[^\s<>"“”„»'’.,:;!?…()\]]|\([^\s<>"()]*\)))/i

interface LinkedTextProps {
  text: string
  /** Draws the text between the addresses. By itself it stays plain text. */
  rest?: (text: string) => ReactNode
}

export function LinkedText({ text, rest = part => part }: LinkedTextProps) {
  return text.split(ADDRESS).map((part, index) => {
    // Splitting by a pattern with a group keeps what the group has matched: every second part is an address.
    const isAddress = index % 2 === 1
    return isAddress ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: a part is its place in the text
      <a key={index} href={part} target="_blank" rel="noreferrer" className={styles.link}>
        {part}
      </a>
    ) : (
      // biome-ignore lint/suspicious/noArrayIndexKey: a part is its place in the text
      <Fragment key={index}>{rest(part)}</Fragment>
    )
  })
}
