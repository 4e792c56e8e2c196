/** Signs the user in to a program’s account. The program does it, and the user confirms in the browser. */
import { LogIn } from 'lucide-react'
import { type FormEvent, useState } from 'react'
import type { ToolStatus } from '../../../../main/integrations/tool-adapter'
import { OS } from '../../../ui/format'
import { Button, cx, Input } from '../../../ui/kit'
import { LOCAL_CLI } from '../../catalog'
import type { LocalToolController } from '../../controllers/local-tool'
import type { TerminalSession } from '../../controllers/terminal'
import { DeviceCode, ExternalLink, WaitingBox } from '../pieces'
import styles from './cli.module.css'

/**
 * What the second step of any program gets. AgentInstall, BrowserInstall and ProviderHelp need
 * only the status and the tool of it, while SignIn uses all four.
 */
export interface NextStepProps {
  account: string
  status: ToolStatus
  tool: LocalToolController
  session: TerminalSession
}

interface SignInProps extends NextStepProps {
  /** The program works without the account, so its button isn't the main one. */
  optional?: boolean
  /** The program is signed in already. Its account may still refuse it, so the user can do it again. */
  again?: boolean
  /**
   * Called after a sign-in that succeeded, not after one that failed. OptionalAccount passes the
   * connection test here if the program is connected.
   */
  onSignedIn?: () => void
}

/**
 * Serves three places with the same buttons: the required sign-in, the optional one, and the
 * repeated one of a program that is ready. The flags change the looks and the captions; the
 * sign-in itself runs the same way.
 */
export function SignIn({
  account,
  status,
  tool,
  session,
  optional = false,
  again = false,
  onSignedIn,
}: SignInProps) {
  // A running sign-in replaces the buttons, so a second one can't be started from here. They come
  // back when the controller is no longer busy with it.
  if (tool.busy === 'sign_in') return <SigningIn account={account} tool={tool} session={session} />

  // The first way to sign in gets the main button, and the others become links below it. Without
  // any, only the caption remains.
  const [firstMode, ...otherModes] = status.signInModes
  const signIn = async (mode: string) => {
    // The result of tool.signIn decides: a falsy one ends here without the follow-up.
    if (await tool.signIn(mode)) onSignedIn?.()
  }
  // Unlike the check above, this holds for any kind of work, such as an installation or a test.
  const disabled = tool.busy !== null
  return (
    <div className={cx(styles.signIn, (optional || again) && styles.optional)}>
      {firstMode && (
        <Button
          variant={buttonVariant(optional, again)}
          icon={again ? undefined : LogIn}
          disabled={disabled}
          onClick={() => signIn(firstMode.mode)}
        >
          {again ? 'Sign in again' : firstMode.label}
        </Button>
      )}
      {otherModes.map(({ mode, label }) => (
        <Button
          key={mode}
          variant="link"
          disabled={disabled}
          className={styles.other}
          onClick={() => signIn(mode)}
        >
          {label}
        </Button>
      ))}
      {again && LOCAL_CLI[status.toolId]?.signsOutFirst && (
        <p className={styles.caption}>
          {status.product} signs you out first: until you have signed in again, nothing can use it.
        </p>
      )}
      {!again && (
        <p className={styles.caption}>
          The CLI keeps your credentials on {OS.thisDevice} — Plovin never sees them.
        </p>
      )}
    </div>
  )
}

/**
 * Signing in again wins over optional: with both set, the result is "link".
 */
function buttonVariant(optional: boolean, again: boolean) {
  if (again) return 'link'
  return optional ? 'secondary' : 'primary'
}

interface SigningInProps {
  account: string
  tool: LocalToolController
  session: TerminalSession
}

/** While the program signs in: what the user has to do in the browser. */
function SigningIn({ account, tool, session }: SigningInProps) {
  // The session can belong to another operation, whose prompt mustn't be shown as one for the
  // sign-in. Null also covers the time before the program has asked for anything.
  const prompt = session.op === 'sign_in' ? session.prompt : null
  return (
    <WaitingBox label="Waiting for the CLI to confirm…" onCancel={tool.cancel}>
      {!prompt && <p>Starting the sign-in…</p>}
      {prompt?.code && (
        <>
          <p>
            Enter this code at{' '}
            <ExternalLink href={prompt.url}>{prompt.url.replace(/^\w+:\/\//, '')}</ExternalLink> (opened in
            your browser):
          </p>
          <DeviceCode code={prompt.code} />
        </>
      )}
      {prompt && !prompt.code && (
        <p>
          Finish signing in to {account} in your browser.{' '}
          <ExternalLink marked href={prompt.url}>
            Open the page again
          </ExternalLink>
        </p>
      )}
      {prompt?.input && <PasteCode tool={tool} />}
    </WaitingBox>
  )
}

/** Some pages end with a code that has to get back to the program. */
function PasteCode({ tool }: { tool: LocalToolController }) {
  const [code, setCode] = useState('')
  // Set after the first code that was sent, and kept while the form is shown, so the message stays
  // when the user types another.
  const [isSent, setIsSent] = useState(false)
  const submit = async (event: FormEvent) => {
    // Without this, the browser would submit the form itself and reload the page.
    event.preventDefault()
    // A blank code isn't sent at all. If sending fails, the field keeps its text, so the user can
    // submit it again. Trimming is only for this check: the code goes out as it was typed.
    if (!code.trim() || !(await tool.sendInput(code))) return
    setCode('')
    setIsSent(true)
  }
  return (
    <form onSubmit={submit} className={styles.paste}>
      <label htmlFor="cli-auth-code" className={styles.caption}>
        If the page shows a code instead of finishing on its own, paste it here:
      </label>
      <div className={styles.pasteLine}>
        <Input
          id="cli-auth-code"
          mono
          placeholder="Authentication code"
          autoComplete="off"
          spellCheck={false}
          value={code}
          onChange={event => setCode(event.target.value)}
        />
        <Button type="submit" disabled={!code.trim()}>
          Submit
        </Button>
      </div>
      {isSent && (
        <p role="status" className={styles.caption}>
          Code sent — waiting for the CLI…
        </p>
      )}
    </form>
  )
}
