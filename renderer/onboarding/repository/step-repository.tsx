/** The welcome's step "repository". */

import { WizardFooter, WizardStep } from '../frame/parts'
import { STEP_META } from '../frame/steps'

export interface StepRepositoryProps {
  workspaceName: string | null
  onNext: () => void
  onSkip: () => void
}

export const StepRepository = ({ onNext, onSkip }: StepRepositoryProps) => (
  <WizardStep
    title={STEP_META.repository.title}
    subtitle={STEP_META.repository.description}
    footer={<WizardFooter onSkip={onSkip} primary={{ label: 'Continue', onClick: onNext }} />}
  >
    {null}
  </WizardStep>
)
