/** Signing in with email and password, or in the browser: with a passkey, or an account that the user has elsewhere. */
import { Eye, EyeOff, FingerprintPattern, KeyRound, Mail } from 'lucide-react'
import { type FormEvent, useEffect, useState } from 'react'
import type { SignInWay } from '../../../common/installation'
import { useInviteLink, useUntilQuitNote } from '../data'
import { OS } from '../format'
import { Button, Checkbox, Field, InlineAlert, Input, type KitIcon } from '../kit'
import { useAuth } from '../session'
import { type Attempt, type FormProps, info, problem, useAttempt } from './attempt'
import { AuthLayout } from './auth-layout'
import { focusFirst } from './focus'
import styles from './form.module.css'
import { Heading } from './heading'
import { NOT_CONNECTED } from './invite-outcome'
import { GoogleIcon, MicrosoftIcon } from './provider-icons'
import { SsoForm } from './sso-form'

/**
 * Holds what both forms share: the try, the two addresses and the wish to be remembered. These
 * survive a change of form, while the password lives in SignInForm and is gone once that form is
 * replaced.
 */
export function LoginScreen() {
  const attempt = useAttempt()
  const { invite } = useInviteLink()
  const [email, setEmail] = useState('')
  // Separate from `email`, so that what is typed in the company form doesn't change the address in
  // the other one.
  const [workEmail, setWorkEmail] = useState('')
  const untilQuit = useUntilQuitNote('signed in')
  // The wish is kept apart from `remember`: where nothing can be kept, `remember` is false
  // whatever was wished for.
  const [wantsRemember, setWantsRemember] = useState(true)
  // Where this computer can't keep secrets, a session lasts until the application quits.
  const remember = wantsRemember && !untilQuit
  const [isSso, setIsSso] = useState(false)

  // Runs when the invitation changes, not at each key press, so a user may empty a field without
  // the invited address coming straight back.
  useEffect(() => {
    if (!invite) return
    // Given to the setters as a function, so it judges the newest text without making it a
    // dependency. A field with only blanks counts as not typed in.
    const unlessTyped = (typed: string) => (typed.trim() ? typed : invite.email)
    setEmail(unlessTyped)
    setWorkEmail(unlessTyped)
  }, [invite])

  // A message about one form would make no sense over the other, so it goes first. The address is
  // carried over only on the way to the company form, without the blanks around it; on the way
  // back, `email` is still as it was typed.
  const switchForm = (toSso: boolean) => {
    attempt.setNotice(null)
    if (toSso) setWorkEmail(email.trim())
    setIsSso(toSso)
  }
  // Made here once for both forms, which only decide where to place the notices and the box.
  const formProps = {
    attempt,
    remember,
    notices: <Notices attempt={attempt} invited={invite?.email} />,
    rememberBox: untilQuit ? (
      <p className={styles.untilQuit}>{untilQuit}</p>
    ) : (
      <Checkbox
        label="Keep me signed in on this device"
        checked={remember}
        onChange={event => setWantsRemember(event.target.checked)}
      />
    ),
  }
  return (
    <AuthLayout>
      {isSso ? (
        <SsoForm {...formProps} email={workEmail} onEmail={setWorkEmail} onBack={() => switchForm(false)} />
      ) : (
        <SignInForm {...formProps} email={email} onEmail={setEmail} onSso={() => switchForm(true)} />
      )}
    </AuthLayout>
  )
}

/**
 * Shows up to two messages: the invitation that waits for a sign-in, and what the current or last
 * try has to say. On a new installation the first one says that the invited workspace isn't here,
 * since an account made now wouldn't lead to it.
 */
function Notices({ attempt, invited }: { attempt: Attempt; invited?: string }) {
  const { notice, waiting, giveUp } = attempt
  const { installation } = useAuth()
  // Cancel is offered only while the browser is waited for. The waits named 'password' and
  // 'company' are left out, and so is null.
  const isInBrowser = waiting && waiting !== 'password' && waiting !== 'company'
  return (
    <>
      {invited && (
        <InlineAlert tone="info" icon={Mail}>
          {installation.isNew
            ? NOT_CONNECTED
            : `Sign in with ${invited} to join the workspace you were invited to.`}
        </InlineAlert>
      )}
      {notice && (
        <InlineAlert
          tone={notice.tone}
          actions={
            isInBrowser && (
              <Button variant="link" onClick={giveUp}>
                Cancel
              </Button>
            )
          }
        >
          {notice.text}
        </InlineAlert>
      )}
    </>
  )
}

/** In characters. The accounts service refuses shorter ones. */
const SHORTEST_PASSWORD = 8

/**
 * As a Record over SignInWay, this fails to compile when a way is added without a label and an
 * icon.
 */
const OTHER_WAYS: Record<SignInWay, { label: string; icon: KitIcon }> = {
  passkey: { label: 'Continue with passkey', icon: FingerprintPattern },
  google: { label: 'Continue with Google', icon: GoogleIcon },
  microsoft: { label: 'Continue with Microsoft', icon: MicrosoftIcon },
  sso: { label: 'Continue with SSO', icon: KeyRound },
}

/**
 * One form for two purposes: `isNew` makes it create the first account instead of signing in. It
 * may turn true while the form is open, because the server can answer later than the screen
 * appears; heading, button and password field then change in place, and the typed text stays.
 */
function SignInForm({
  attempt,
  remember,
  notices,
  rememberBox,
  email,
  onEmail,
  onSso,
}: FormProps & { onSso: () => void }) {
  const auth = useAuth()
  const { waiting, setNotice } = attempt
  const [password, setPassword] = useState('')
  const { isNew } = auth.installation
  // Apart from `waiting`, because mailing isn't a try to sign in: it blocks only its own link, and
  // the fields stay usable.
  const [isMailing, setIsMailing] = useState(false)
  const isBusy = waiting !== null
  const submitLabel = isNew ? 'Create account' : 'Sign in'

  // Both checks come before `attempt`, so a refused form never starts to wait and its fields keep
  // the focus. The form is `noValidate`, which leaves the wording to these messages instead of the
  // browser's own.
  function submit(event: FormEvent) {
    event.preventDefault()
    if (!email.trim() || !password) return setNotice(problem('Enter your email and password.'))
    // Only for a password that is being chosen: 7 characters are refused here, 8 go through. For
    // an existing account the server decides, whatever the length.
    if (isNew && password.length < SHORTEST_PASSWORD) {
      return setNotice(problem(`Choose a password of at least ${SHORTEST_PASSWORD} characters.`))
    }
    // The result isn't needed: `attempt` shows a failure itself, and after a success the next
    // screen takes over. The last text appears only when the error brings no message of its own.
    void attempt.attempt(
      'password',
      () => auth.signInWithPassword(email, password, remember),
      'We couldn’t sign you in.',
    )
  }

  // Needs nothing but the email. The old notice goes first, so that a second request doesn't seem
  // answered already. An empty message from the service is replaced by a text from here, for a
  // success as well as a failure.
  async function resetPassword() {
    if (!email.trim()) return setNotice(problem('Enter your email to reset the password.'))
    setNotice(null)
    setIsMailing(true)
    const sent = await auth.sendPasswordReset(email)
    setIsMailing(false)
    setNotice(
      sent.ok
        ? info(sent.message || 'Password reset email sent.')
        : problem(sent.error.message || 'We couldn’t send the email.'),
    )
  }

  return (
    <>
      {isNew ? (
        <Heading title="Create your account">
          You’re the first here. Any email and a new password make your account on {OS.thisDevice}.
        </Heading>
      ) : (
        <Heading title="Sign in">Welcome back. Use your work account to continue.</Heading>
      )}
      <form className={styles.form} noValidate onSubmit={submit}>
        {notices}
        <Field label="Email">
          <Input
            ref={focusFirst}
            type="email"
            autoComplete="username"
            placeholder="you@company.com"
            value={email}
            disabled={isBusy}
            onChange={event => onEmail(event.target.value)}
          />
        </Field>
        <PasswordField isNew={isNew} value={password} disabled={isBusy} onChange={setPassword} />
        <div className={styles.line}>
          {rememberBox}
          {!isNew && (
            <Button variant="link" disabled={isBusy || isMailing} onClick={resetPassword}>
              Forgot password?
            </Button>
          )}
        </div>
        <Button
          type="submit"
          variant="primary"
          loading={waiting === 'password'}
          disabled={isBusy && waiting !== 'password'}
        >
          {waiting === 'password' ? 'Signing in…' : submitLabel}
        </Button>
      </form>
      {!isNew && <OtherWays attempt={attempt} remember={remember} onSso={onSso} />}
    </>
  )
}

interface PasswordFieldProps {
  /** The password is for an account that is being created. */
  isNew: boolean
  value: string
  disabled: boolean
  onChange: (password: string) => void
}

/**
 * Visible is what the user chose, or else `isNew`. While nothing is typed, null ?? true shows a
 * new password. Typing fixes the state of that moment: with `isNew` false it stores false, and
 * when `isNew` turns true later, false ?? true is still false, so the text stays hidden.
 */
function PasswordField({ isNew, value, disabled, onChange }: PasswordFieldProps) {
  /** Null until the user has chosen, or has typed something. */
  const [visibilityChosen, setVisibilityChosen] = useState<boolean | null>(null)
  // A new password can be read from the start: nobody is there yet who could help after a slip.
  const isVisible = visibilityChosen ?? isNew
  return (
    <Field label="Password" hint={isNew && `New, ${SHORTEST_PASSWORD} characters or more`}>
      <Input
        type={isVisible ? 'text' : 'password'}
        autoComplete={isNew ? 'new-password' : 'current-password'}
        spellCheck={false}
        placeholder={isNew ? undefined : '••••••••••'}
        value={value}
        disabled={disabled}
        onChange={event => {
          onChange(event.target.value)
          // The server may say only later that the account is new: what was typed unseen must not appear then.
          setVisibilityChosen(isVisible)
        }}
        trailing={
          <Button
            variant="ghost"
            size="sm"
            icon={isVisible ? EyeOff : Eye}
            tabIndex={-1}
            aria-label={isVisible ? 'Hide password' : 'Show password'}
            className={styles.eye}
            onClick={() => setVisibilityChosen(!isVisible)}
          />
        }
      />
    </Field>
  )
}

type OtherWaysProps = Pick<FormProps, 'attempt' | 'remember'> & { onSso: () => void }

/** Buttons for signing in without a password: with a passkey, or an account that the user has elsewhere. */
function OtherWays({ attempt, remember, onSso }: OtherWaysProps) {
  const auth = useAuth()
  const { waiting } = attempt
  const isBusy = waiting !== null
  const { signInWays } = auth.installation
  // Without this, the divider would stand over an empty row.
  if (!signInWays.length) return null
  // Has no entry for 'sso', which needs a work email first: its button changes the form instead of
  // starting a try. The check for 'sso' in the click handler also narrows `way` to the keys of
  // this object.
  const signInWith = {
    passkey: auth.signInWithPasskey,
    google: auth.signInWithGoogle,
    microsoft: auth.signInWithMicrosoft,
  }
  // During a try, the button that started it shows that it is loading, and the others are
  // disabled. The order is the one in which the installation lists its ways.
  return (
    <>
      <p className={styles.divider}>or continue with</p>
      <div className={styles.others}>
        {signInWays.map(way => (
          <Button
            key={way}
            icon={OTHER_WAYS[way].icon}
            loading={waiting === way}
            disabled={isBusy && waiting !== way}
            onClick={() =>
              way === 'sso' ? onSso() : attempt.inBrowser(way, () => signInWith[way](remember))
            }
          >
            {waiting === way ? 'Waiting for the browser…' : OTHER_WAYS[way].label}
          </Button>
        ))}
      </div>
    </>
  )
}
