/** Why a step may have failed, before anybody has looked. */
import styles from './steps.module.css'

/** Some causes lead to where the reason stands. */
const ADDRESS = /(https:\/\/\S*[\w/])/

export const LikelyCauses = ({ causes }: { causes: readonly string[] }) =>
  causes.length > 0 && (
    <section aria-label="Likely causes">
      <h4 className={styles.label}>Likely causes</h4>
      <ul className={styles.causes}>
        {causes.map(cause => (
          <li key={cause}>
            {cause.split(ADDRESS).map((part, index) =>
              index % 2 ? (
                <a key={part} href={part} target="_blank" rel="noreferrer" className={styles.link}>
                  {part}
                </a>
              ) : (
                part
              ),
            )}
          </li>
        ))}
      </ul>
    </section>
  )
