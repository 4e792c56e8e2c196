/** The dialog that tells what keeps a phase’s pull request from being merged, with the ways to fix that. */
import { ExternalLink, GitPullRequest, RefreshCw, RotateCw, Wrench } from 'lucide-react'
import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { Failure } from '../../../../main/core/result'
import type { PullRequestReport } from '../../../../main/stages/build/pull-request/records'
import { counted, formatCount, OS, relativeTime } from '../../../ui/format'
import { Button, ButtonLink, Dialog, Icon, InlineAlert, Loading, StatusPill } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { OnlineButton, useStageAgent } from '../../common'
import type { LoadedStage06 } from '../use-stage06'
import { Checks } from './checks'
import { Conflicts } from './conflicts'
import styles from './report.module.css'
import { aspectsOf, type Standing, standingOf } from './verdict'

/**
 * The request that is on its way. One value is enough, as the dialog lets only one run at a time:
 * while it is set, the other two buttons are disabled.
 */
type Action = 'rerun' | 'fix' | 'refresh'

interface ReportDialogProps {
  handle: Pick<LoadedStage06, 'state' | 'busy' | 'refreshChecks' | 'rerunChecks' | 'fixPullRequest'>
  onClose: () => void
}

export function ReportDialog({ handle, onClose }: ReportDialogProps) {
  const { report, working, checkout } = handle.state
  const { product } = useStageAgent()
  const [action, setAction] = useState<Action | null>(null)
  const [error, setError] = useState<string | null>(null)
  const isFixing = Boolean(working?.fixing)
  // The product’s name is passed on only during a fix, so that the verdict can name who is at
  // work. Without a report there is no standing, and the subtitle says that the pull request is
  // being read.
  const standing = report && standingOf(report, isFixing ? product : null)

  // Runs every request of the dialog the same way: marks its button as loading, clears the last
  // error, waits, and shows the message of a refusal. Null means success. Only a fix that was
  // accepted closes the dialog; after a re-run or a refresh it stays open, and so it does after
  // any refusal.
  const act = async (kind: Action, request: () => Promise<Failure | null>) => {
    setAction(kind)
    setError(null)
    const refusal = await request()
    setAction(null)
    if (refusal) setError(refusal.message)
    else if (kind === 'fix') onClose()
  }
  const refresh = () => act('refresh', handle.refreshChecks)
  // An effect event sees the current report without being a dependency of the effect. So the check
  // happens once, when the dialog opens, and a report that changes later doesn’t start another
  // read. If a report is there already, it is shown as it is, with its age on the refresh button.
  const readOnOpen = useEffectEvent(() => {
    if (!report) void refresh()
  })
  useEffect(() => readOnOpen(), [])

  /** The button that was pressed isn’t disabled, since it shows that its action is on its way. */
  const isDisabled = (kind: Action) => action !== kind && (action !== null || handle.busy)

  // The label also tells the standing of the dialog, in order of weight: a running fix, then the
  // age of the report. Without a report, an error means that reading has failed and can be tried
  // again; no error means that it is still under way.
  function refreshLabel() {
    if (isFixing) return `${product} is fixing it…`
    if (report) return `Checked ${relativeTime(report.checkedAt)}`
    return error ? 'Check again' : 'Checking…'
  }

  // A refresh keeps the old report on screen until the new one is there. The loading line shows
  // only with neither report nor error, and an error appears below a report rather than in its
  // place.
  return (
    <Dialog
      title="Pull request report"
      subtitle={standing?.sentence ?? 'Reading the pull request from GitHub…'}
      size="lg"
      onClose={onClose}
      footerNote={
        <Button
          variant="ghost"
          size="sm"
          icon={RefreshCw}
          title="Read the pull request again"
          loading={action === 'refresh'}
          disabled={isDisabled('refresh')}
          className={styles.refresh}
          onClick={refresh}
        >
          {refreshLabel()}
        </Button>
      }
      footer={
        <>
          {report && (
            <ButtonLink variant="ghost" icon={ExternalLink} href={report.url}>
              View on GitHub
            </ButtonLink>
          )}
          <StageActionsGuard>
            <Button
              icon={RotateCw}
              loading={action === 'rerun'}
              disabled={!report?.canRerun || isDisabled('rerun')}
              title={
                report?.canRerun === false ? 'No failed GitHub Actions run on the latest commit' : undefined
              }
              onClick={() => act('rerun', handle.rerunChecks)}
            >
              Re-run CI
            </Button>
            <OnlineButton
              variant="primary"
              icon={Wrench}
              loading={action === 'fix'}
              disabled={!report?.canFix || !checkout || isDisabled('fix')}
              title={whyNotFixable(report, checkout)}
              onClick={() => act('fix', handle.fixPullRequest)}
            >
              Fix with {product}
            </OnlineButton>
          </StageActionsGuard>
        </>
      }
    >
      <Body>
        {report && standing ? (
          <Report report={report} standing={standing} />
        ) : (
          !error && <Loading>Reading the pull request…</Loading>
        )}
        {error && <InlineAlert tone="danger">{error}</InlineAlert>}
      </Body>
    </Dialog>
  )
}

/**
 * The missing checkout comes first, since it rules out a fix whatever the report says. While there
 * is no report yet the button is disabled without a reason: canFix is then undefined, not false.
 */
function whyNotFixable(report: PullRequestReport | null, checkout: string | null) {
  if (!checkout) return `${OS.ThisDevice} has no checkout of the project`
  return report?.canFix === false ? 'Nothing to fix: no conflicts and no failing checks' : undefined
}

/**
 * Takes the focus when the dialog opens. The dialog may open by itself, and a key that the user presses just then must
 * not press a button.
 */
function Body({ children }: { children: ReactNode }) {
  const body = useRef<HTMLDivElement>(null)
  // A layout effect moves the focus before the browser paints. The empty list keeps it to the
  // opening, so a report that arrives later doesn’t pull the focus away from a button. The
  // tabIndex of -1 lets code focus the element but keeps it out of the tab order.
  useLayoutEffect(() => body.current?.focus(), [])
  return (
    <div ref={body} tabIndex={-1} className={styles.body}>
      {children}
    </div>
  )
}

/**
 * Goes from the whole to the details: the pull request with its verdict, the aspects, then
 * conflicts and checks. The last two decide for themselves whether they have anything to show and
 * draw nothing otherwise.
 */
function Report({ report, standing }: { report: PullRequestReport; standing: Standing }) {
  const { title, number, head, base, commits, additions, deletions, files } = report
  return (
    <>
      <header className={styles.head}>
        <Icon icon={GitPullRequest} className={styles.icon} />
        <div className={styles.words}>
          <h3 className={styles.title}>
            <span title={title} className={styles.cut}>
              {title}
            </span>
            <span className={styles.number}>#{number}</span>
          </h3>
          <p className={styles.facts}>
            <code>{head}</code> → <code>{base}</code> · {counted(commits, 'commit')} · +
            {formatCount(additions)} −{formatCount(deletions)} · {counted(files, 'file')}
          </p>
        </div>
        <StatusPill
          tone={standing.tone}
          icon={standing.icon}
          spin={standing.spin}
          label={standing.label}
          className={styles.standing}
        />
      </header>
      <dl className={styles.aspects}>
        {aspectsOf(report).map(({ label, icon, tone, spin, value, note }) => (
          <div key={label} data-tone={tone} className={styles.aspect}>
            <dt className={styles.label}>{label}</dt>
            <dd className={styles.value}>
              <Icon icon={icon} className={spin ? styles.spin : styles.mark} />
              {value}
            </dd>
            <dd title={note} className={styles.note}>
              {note}
            </dd>
          </div>
        ))}
      </dl>
      <Conflicts report={report} />
      <Checks report={report} />
    </>
  )
}
