/** The ways out of the application that the sign-in screens offer. */
import type { AppInfo } from '../../../main/core/bridge/app'
import { asResult, useApi } from '../data'
import styles from './auth-layout.module.css'

type Links = AppInfo['links']

/** The addresses of the product's pages. Null until the main process has told them. */
export const useLinks = (): Links | null =>
  useApi('app.info', asResult(window.plovin!.getAppInfo), [], { keep: false }).data?.links ?? null

/** Without a `link`, the label stands there as plain text: the main process has no address for it. */
const FOOTER_LINKS: { label: string; link?: keyof Links }[] = [
  { label: 'Privacy' },
  { label: 'Terms' },
  { label: 'Docs', link: 'docs' },
  { label: 'Changelog', link: 'changelog' },
  { label: 'Status', link: 'status' },
]

export function FooterLinks() {
  const links = useLinks()
  return (
    <ul className={styles.links}>
      {FOOTER_LINKS.map(({ label, link }) => (
        <li key={label}>
          {link ? (
            <a href={links?.[link]} target="_blank" rel="noreferrer">
              {label}
            </a>
          ) : (
            label
          )}
        </li>
      ))}
    </ul>
  )
}
