/** The “Output” tab: the figures, reports and links of a check, and suggestions that don’t hold up the approval. */
import { ExternalLink, FolderOpen } from 'lucide-react'
import type { CheckOutput, CheckView, Suggestion } from '../../../../main/stages/checks/records'
import { OS } from '../../../ui/format'
import { Button, ButtonLink, List, ListRow, PaneSection, Pill, Sign } from '../../../ui/kit'
import type { LoadedStage07 } from '../use-stage07'
import { checkIcon, SEVERITY, whereOf } from '../words'
import { Empty } from './empty'
import styles from './output.module.css'

/** In characters. Longer values don’t fit among the figures, and get lines of their own. */
const LONGEST_FIGURE = 40

export function Output({ handle, check }: { handle: LoadedStage07; check: CheckView }) {
  const { name, status, summary, output } = check
  // The test for a missing output has to come first, since isEmpty takes the object apart. The
  // summary doesn’t count: a check with nothing but a summary gets the empty text here.
  if (!output || isEmpty(output)) {
    // Tells “not yet” from “nothing came of it”: any status other than these two is taken as
    // final.
    const isUnfinished = status === 'queued' || status === 'running'
    return (
      <Empty>
        {isUnfinished ? `${name}’s results show here once it finishes.` : `${name} produced no report.`}
      </Empty>
    )
  }
  // Only the suggestions may be missing; the other three have to be arrays, as their lengths are
  // read without a check.
  const { stats, files, links, suggestions = [] } = output
  // A value of exactly 40 characters is still a figure, and one of 41 goes to the texts. What
  // counts is the length of the string, not its width on screen.
  const figures = stats.filter(({ value }) => value.length <= LONGEST_FIGURE)
  // The exact opposite of the test above, so each value shows up once, and both groups keep the
  // order of the stats. If one condition changes, the other has to follow, or values would be lost
  // or shown twice.
  const texts = stats.filter(({ value }) => value.length > LONGEST_FIGURE)
  // Each section disappears when it has nothing to show. Labels, paths and links serve as React
  // keys, so they have to be unique within their own list. The tone is used for figures only; long
  // texts are drawn without it.
  return (
    <>
      {(summary || stats.length > 0) && (
        <div className={styles.results}>
          {summary && (
            <p className={styles.summary}>
              <Sign state={checkIcon(check)} />
              {summary}
            </p>
          )}
          {figures.length > 0 && (
            <dl className={styles.figures}>
              {figures.map(({ label, value, tone }) => (
                <div key={label}>
                  <dt className={styles.label}>{label}</dt>
                  <dd title={value} data-tone={tone ?? undefined} className={styles.figure}>
                    {value}
                  </dd>
                </div>
              ))}
            </dl>
          )}
          {texts.map(({ label, value }) => (
            <div key={label}>
              <p className={styles.label}>{label}</p>
              <p>{value}</p>
            </div>
          ))}
        </div>
      )}
      {suggestions.length > 0 && <Suggestions suggestions={suggestions} />}
      {files.length > 0 && (
        <PaneSection flush title={`Reports on ${OS.thisDevice}`}>
          <List inset={24} className={styles.places}>
            {files.map(({ label, path }) => (
              <ListRow
                key={path}
                name={label}
                detail={<code title={path}>{path}</code>}
                actions={
                  <Button size="sm" variant="ghost" icon={FolderOpen} onClick={() => handle.reveal(path)}>
                    Show in {OS.fileManager}
                  </Button>
                }
              />
            ))}
          </List>
        </PaneSection>
      )}
      {links.length > 0 && (
        <PaneSection flush title="Links">
          <List inset={24} className={styles.places}>
            {links.map(({ label, url }) => (
              <ListRow
                key={url}
                name={label}
                detail={<code title={url}>{url}</code>}
                actions={
                  <ButtonLink size="sm" variant="ghost" icon={ExternalLink} href={url}>
                    Open
                  </ButtonLink>
                }
              />
            ))}
          </List>
        </PaneSection>
      )}
    </>
  )
}

/**
 * Has to cover every list that Output can draw. If a new kind were added there and not here, an
 * output with nothing else in it would be reported as “produced no report”.
 */
const isEmpty = ({ stats, files, links, suggestions = [] }: CheckOutput) =>
  [stats, files, links, suggestions].every(list => list.length === 0)

/**
 * Drawn only for a list that isn’t empty. The accessible name leaves out the number that the
 * visible title has, so it stays the same when the count changes.
 */
const Suggestions = ({ suggestions }: { suggestions: readonly Suggestion[] }) => (
  <PaneSection
    title={`Suggestions (not blocking) · ${suggestions.length}`}
    aria-label="Suggestions (not blocking)"
  >
    <p className={styles.label}>Not findings: they don’t hold the gate and nothing fixes them.</p>
    <ul className={styles.suggestions}>
      {suggestions.map((suggestion, index) => {
        // The severity may be one that SEVERITY doesn’t know; the pill then shows the word as it
        // came instead of failing on the missing label.
        const { severity, title, hint, why } = suggestion
        // May come out empty, and then no place is shown after the title.
        const where = whereOf(suggestion)
        // Keys by position are enough here, as the rows hold no state of their own that could end
        // up with the wrong suggestion. Hint and reason are optional, and each is left out
        // separately.
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: two may say the same
          <li key={index}>
            <span className={styles.severity}>
              <Pill>{SEVERITY[severity]?.label ?? severity}</Pill>
            </span>
            <div className={styles.suggestion}>
              <p>
                <strong className={styles.title}>{title}</strong> {where && <code>{where}</code>}
              </p>
              {hint && <p className={styles.hint}>{hint}</p>}
              {why && <p className={styles.label}>Not blocking · {why}</p>}
            </div>
          </li>
        )
      })}
    </ul>
  </PaneSection>
)
