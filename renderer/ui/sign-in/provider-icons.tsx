/** The marks of the accounts that people may sign in with, in their own colors. */
import type { ReactNode } from 'react'
import type { IconProps } from '../kit'

/**
 * Draws on a square of `box` units and scales it to `size` pixels, 16 unless told otherwise. It is
 * hidden from screen readers, because the label of the button beside it already names the account.
 */
const Mark = ({ box, size = 16, className, children }: IconProps & { box: number; children: ReactNode }) => (
  <svg viewBox={`0 0 ${box} ${box}`} width={size} height={size} className={className} aria-hidden="true">
    {children}
  </svg>
)

/**
 * `box` comes after the spread and has to fit the paths: they are drawn on 24 units, and another
 * number would crop or shrink them.
 */
export const GoogleIcon = (icon: IconProps) => (
  <Mark {...icon} box={24}>
    <path
      fill="#4285f4"
      d="M22.56 12.25c0-.78-.07-1.53-.2-2.25H12v4.26h5.92a5.06 5.06 0 0 1-2.2 3.32v2.76h3.56c2.08-1.92 3.28-4.74 3.28-8.09z"
    />
    <path
      fill="#34a853"
      d="M12 23c2.97 0 5.46-.98 7.28-2.66l-3.57-2.76c-.98.66-2.23 1.06-3.71 1.06-2.86 0-5.29-1.93-6.16-4.53H2.18v2.84A11 11 0 0 0 12 23z"
    />
    <path fill="#fbbc05" d="M5.84 14.1a6.6 6.6 0 0 1 0-4.2V7.06H2.18a11 11 0 0 0 0 9.88l3.66-2.84z" />
    <path
      fill="#ea4335"
      d="M12 5.38c1.62 0 3.06.56 4.21 1.64l3.15-3.15A11 11 0 0 0 2.18 7.06L5.84 9.9C6.71 7.3 9.14 5.38 12 5.38z"
    />
  </Mark>
)

/**
 * Two squares of 10 units with a gap of 1 between them: 10 + 1 + 10 makes the box of 21.
 */
export const MicrosoftIcon = (icon: IconProps) => (
  <Mark {...icon} box={21}>
    <path fill="#f25022" d="M0 0h10v10H0z" />
    <path fill="#7fba00" d="M11 0h10v10H11z" />
    <path fill="#00a4ef" d="M0 11h10v10H0z" />
    <path fill="#ffb900" d="M11 11h10v10H11z" />
  </Mark>
)
