/** Samples of the strips, notes and short words with which the application tells what happened. */
import { OctagonAlert, Plug, RefreshCw, Wifi, WifiOff, X, Zap } from 'lucide-react'
import { Banner, Button, InlineAlert, Toast } from '../../ui/kit'
import { Row, Spec, Stack } from '../layout'
import styles from './samples.module.css'

/**
 * Given as `onClose` to the success and danger toasts, so that they get a handler while the
 * samples stay in the page. The info toast gets none, which shows the toast without one.
 */
const doNothing = () => {}

/**
 * Holds no state and takes no props, so each notice is fixed in the markup. The samples differ in
 * which optional parts they fill, and that is what to keep when the words change: a banner with
 * `meta` and `action`, one with `action` alone, and one with neither.
 */
export function Banners() {
  // The offline description is long on purpose of the section's note in the index, which says that
  // the text is cut short and doesn't run into the counter; a shorter sentence would no longer
  // show that. In InlineAlert the body is the children and the title is separate, and either can
  // be missing: "All 24 scenarios passed" has only a title, and the alert about two people editing
  // has only a body. The success toast passes no `tone` and so relies on the kit's default, while
  // the other two name theirs.
  return (
    <Stack>
      <Spec id="banner-offline" stretch>
        <Banner
          tone="warning"
          icon={WifiOff}
          title="You’re offline."
          description="Runs on this computer go on; approvals, comments and messages wait here and are sent once the connection is back, in the order in which you made them."
          meta="4 min · retry in 12 s"
          action={
            <Button size="sm" icon={RefreshCw}>
              Retry now
            </Button>
          }
        />
      </Spec>
      <Spec id="banner-online" stretch>
        <Banner
          tone="success"
          icon={Wifi}
          title="Back online."
          description="2 approvals were sent; stage 08 starts now."
          action={
            <Button variant="ghost" size="sm" iconRight={X}>
              Dismiss
            </Button>
          }
        />
      </Spec>
      <Spec id="banner-info" stretch>
        <Banner
          tone="info"
          icon={Zap}
          title="New template."
          description="Standard MVP v5 adds a design review before the build."
        />
      </Spec>
      <Spec id="banner-danger" stretch>
        <Banner
          tone="danger"
          icon={OctagonAlert}
          title="The pipeline service doesn’t answer."
          description="Stages 07 and 08 wait for it."
          meta="since 14:02"
          action={
            <Button size="sm" icon={RefreshCw}>
              Try again
            </Button>
          }
        />
      </Spec>
      <Spec id="alert-banner" stretch>
        <InlineAlert
          variant="banner"
          tone="danger"
          title="Nginx Proxy Manager is unreachable: connection refused"
          actions={
            <>
              <Button size="sm" icon={Zap}>
                Test connection
              </Button>
              <Button size="sm" icon={Plug}>
                Open integration
              </Button>
            </>
          }
        >
          Stage 08 can’t publish the test address without it.
        </InlineAlert>
      </Spec>
      <div className={styles.thirds}>
        <Spec id="alert-warning" stretch>
          <InlineAlert tone="warning" title="Token expires in 2 days">
            Stage 08 fails without it.
          </InlineAlert>
        </Spec>
        <Spec id="alert-danger" stretch>
          <InlineAlert tone="danger" title="The agent didn’t finish in time">
            Phase 2 stopped after 45 minutes. Its work so far is committed.
          </InlineAlert>
        </Spec>
        <Spec id="alert-info" stretch>
          <InlineAlert tone="info" title="Carried over from iteration 2">
            PRODUCT.md stays approved.
          </InlineAlert>
        </Spec>
        <Spec id="alert-success" stretch>
          <InlineAlert tone="success" title="All 24 scenarios passed" />
        </Spec>
        <Spec id="alert-text-only" stretch className={styles.two}>
          <InlineAlert tone="warning">Two people are editing this document.</InlineAlert>
        </Spec>
      </div>
      <Row label="Toast">
        <Spec id="toast-success">
          <Toast inline onClose={doNothing}>
            Saved SPEC.md to Downloads.
          </Toast>
        </Spec>
        <Spec id="toast-danger">
          <Toast inline tone="danger" onClose={doNothing}>
            Couldn’t save SPEC.md.
          </Toast>
        </Spec>
        <Spec id="toast-info">
          <Toast inline tone="info">
            Jonas Weber joined the workspace.
          </Toast>
        </Spec>
      </Row>
    </Stack>
  )
}
