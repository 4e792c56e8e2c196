/** Signing in with email and password, or in the browser with an account that the user has elsewhere. */
import { Eye, EyeOff, FingerprintPattern, KeyRound, Mail } from 'lucide-react'
import { type FormEvent, useEffect, useState } from 'react'
import type { SignInWay } from '../../../common/installation'
import { useInviteLink, useUntilQuit } from '../data'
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

export function LoginScreen() {
  const attempt = useAttempt()
  const { invite } = useInviteLink()
  const [email, setEmail] = useState('')
  const [workEmail, setWorkEmail] = useState('')
  const untilQuit = useUntilQuit('signed in')
  const [wish, setRemember] = useState(true)
  const remember = wish && !untilQuit
  const [sso, setSso] = useState(false)

  useEffect(() => {
    if (!invite) return
    const unlessTyped = (typed: string) => (typed.trim() ? typed : invite.email)
    setEmail(unlessTyped)
    setWorkEmail(unlessTyped)
  }, [invite])

  const show = (next: boolean) => {
    attempt.setNotice(null)
    if (next) setWorkEmail(email.trim())
    setSso(next)
  }
  const shared = {
    attempt,
    remember,
    notices: <Notices attempt={attempt} invited={invite?.email} />,
    rememberBox: untilQuit ? (
      <p className={styles.untilQuit}>{untilQuit}</p>
    ) : (
      <Checkbox
        label="Keep me signed in on this device"
        checked={remember}
        onChange={event => setRemember(event.target.checked)}
      />
    ),
  }
  return (
    <AuthLayout>
      {sso ? (
        <SsoForm {...shared} email={workEmail} onEmail={setWorkEmail} onBack={() => show(false)} />
      ) : (
        <SignInForm {...shared} email={email} onEmail={setEmail} onSso={() => show(true)} />
      )}
    </AuthLayout>
  )
}

function Notices({ attempt, invited }: { attempt: Attempt; invited?: string }) {
  const { notice, waiting, giveUp } = attempt
  const { installation } = useAuth()
  const inBrowser = waiting && waiting !== 'password' && waiting !== 'company'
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
            inBrowser && (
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

/** What the accounts service takes. */
const SHORTEST_PASSWORD = 8

const OTHER_WAYS: Record<SignInWay, { label: string; icon: KitIcon }> = {
  passkey: { label: 'Continue with passkey', icon: FingerprintPattern },
  google: { label: 'Continue with Google', icon: GoogleIcon },
  microsoft: { label: 'Continue with Microsoft', icon: MicrosoftIcon },
  sso: { label: 'Continue with SSO', icon: KeyRound },
}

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
  // There is no one yet who could help after a slip: the new password is there to be read.
  const { isNew } = auth.installation
  const [wanted, setShown] = useState<boolean | null>(null)
  const shown = wanted ?? isNew
  const [mailing, setMailing] = useState(false)
  const busy = waiting !== null

  function submit(event: FormEvent) {
    event.preventDefault()
    if (!email.trim() || !password) return setNotice(problem('Enter your email and password.'))
    if (isNew && password.length < SHORTEST_PASSWORD) {
      return setNotice(problem(`Choose a password of at least ${SHORTEST_PASSWORD} characters.`))
    }
    void attempt.attempt(
      'password',
      () => auth.signInWithPassword(email, password, remember),
      'We couldn’t sign you in.',
    )
  }

  async function resetPassword() {
    if (!email.trim()) return setNotice(problem('Enter your email to reset the password.'))
    setNotice(null)
    setMailing(true)
    const sent = await auth.sendPasswordReset(email)
    setMailing(false)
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
            disabled={busy}
            onChange={event => onEmail(event.target.value)}
          />
        </Field>
        <Field label="Password" hint={isNew && `New, ${SHORTEST_PASSWORD} characters or more`}>
          <Input
            type={shown ? 'text' : 'password'}
            autoComplete={isNew ? 'new-password' : 'current-password'}
            spellCheck={false}
            placeholder={isNew ? undefined : '••••••••••'}
            value={password}
            disabled={busy}
            onChange={event => {
              setPassword(event.target.value)
              // What was typed unseen stays so when the server says only later that it is new.
              setShown(shown)
            }}
            trailing={
              <Button
                variant="ghost"
                size="sm"
                icon={shown ? EyeOff : Eye}
                tabIndex={-1}
                aria-label={shown ? 'Hide password' : 'Show password'}
                className={styles.eye}
                onClick={() => setShown(!shown)}
              />
            }
          />
        </Field>
        <div className={styles.line}>
          {rememberBox}
          {!isNew && (
            <Button variant="link" disabled={busy || mailing} onClick={resetPassword}>
              Forgot password?
            </Button>
          )}
        </div>
        <Button
          type="submit"
          variant="primary"
          loading={waiting === 'password'}
          disabled={busy && waiting !== 'password'}
        >
          {waiting === 'password' ? 'Signing in…' : isNew ? 'Create account' : 'Sign in'}
        </Button>
      </form>
      {!isNew && <OtherWays attempt={attempt} remember={remember} onSso={onSso} />}
    </>
  )
}

type OtherWaysProps = Pick<FormProps, 'attempt' | 'remember'> & { onSso: () => void }

/** For an account that is there already. */
function OtherWays({ attempt, remember, onSso }: OtherWaysProps) {
  const auth = useAuth()
  const { waiting } = attempt
  const busy = waiting !== null
  const { signInWays } = auth.installation
  if (!signInWays.length) return null
  const signInWith = {
    passkey: auth.signInWithPasskey,
    google: auth.signInWithGoogle,
    microsoft: auth.signInWithMicrosoft,
  }
  return (
    <>
      <p className={styles.divider}>or continue with</p>
      <div className={styles.others}>
        {signInWays.map(way => (
          <Button
            key={way}
            icon={OTHER_WAYS[way].icon}
            loading={waiting === way}
            disabled={busy && waiting !== way}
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
