/** A button for what can't wait for a connection. Without one, it is off and says why. */
import { type Lack, lackText } from '../../../common/who-can'
import { NEEDS_CONNECTION, useConnectivity } from '../data'
import { Button, type ButtonProps } from '../kit'

interface OnlineButtonProps extends ButtonProps {
  /** What is missing here for the work that the button starts. */
  lacks?: readonly Lack[]
}

export function OnlineButton({ lacks = [], disabled, title, ...rest }: OnlineButtonProps) {
  const { online } = useConnectivity()
  const [lack] = lacks
  const titleOnline = lack ? lackText(lack) : title
  return (
    <Button
      {...rest}
      disabled={disabled || !online || lack !== undefined}
      title={online ? titleOnline : NEEDS_CONNECTION}
    />
  )
}
