/*
 * Keeps the editable details of a model as form state, draws the fields for them and turns them
 * into the body of a request. Both token limits stay text while they are edited, so that a field
 * can be empty, and detailsBody converts them on the way out. The field components hold no state
 * of their own: they show their part of `details` and report an edit as a partial change, which
 * the owner of the state has to merge with the rest.
 */
import type { ReactNode } from 'react';
import type { JsonRecord } from '../../contracts/common.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { CheckField, FormField } from './form-field.tsx';

/** The details of a model that the user can edit, as entered in the fields. */
export interface ModelDetails {
  readonly name: string;
  /**
   * Text as typed. If it is blank, detailsBody sends null instead of a number.
   */
  readonly contextWindow: string;
  readonly maxTokens: string;
  readonly reasoning: boolean;
  readonly images: boolean;
}

export const NO_DETAILS: ModelDetails = {
  name: '',
  contextWindow: '',
  maxTokens: '',
  reasoning: false,
  images: false,
};

/** Returns the details in the form that the host expects. A number that is null is removed from the model. */
export function detailsBody({ name, contextWindow, maxTokens, reasoning, images }: ModelDetails): JsonRecord {
  // Number('') would be 0, so blank text is caught first: '  ' gives null, and '128000' gives
  // 128000.
  const numberOf = (text: string) => (text.trim() ? Number(text) : null);
  return { name, reasoning, images, contextWindow: numberOf(contextWindow), maxTokens: numberOf(maxTokens) };
}

interface DetailsProps {
  readonly details: ModelDetails;
  /**
   * Receives just the fields that changed, such as { name }, so the receiver must keep the others.
   */
  readonly onChange: (change: Partial<ModelDetails>) => void;
}

export function DisplayNameField({ details, onChange, autoFocus }: DetailsProps & { autoFocus?: boolean }) {
  const { t } = useTranslation();
  return (
    <FormField
      label={t('model.setup.displayName')}
      placeholder={t('model.setup.displayNamePlaceholder')}
      autoFocus={autoFocus}
      value={details.name}
      onChange={(name) => onChange({ name })}
    />
  );
}

/**
 * The placeholder is only a hint: a field left blank is sent as null, not as 128000.
 */
export function ContextWindowField({ details, onChange, aside }: DetailsProps & { aside?: ReactNode }) {
  const { t } = useTranslation();
  return (
    <FormField
      label={t('model.setup.contextWindow')}
      aside={aside}
      type="number"
      min={1}
      step={1}
      placeholder="128000"
      value={details.contextWindow}
      onChange={(contextWindow) => onChange({ contextWindow })}
    />
  );
}

export function MaximumOutputField({ details, onChange }: DetailsProps) {
  const { t } = useTranslation();
  return (
    <FormField
      label={t('model.setup.maxTokens')}
      help={t('model.setup.tokenLimitsHelp')}
      type="number"
      min={1}
      step={1}
      placeholder="16384"
      value={details.maxTokens}
      onChange={(maxTokens) => onChange({ maxTokens })}
    />
  );
}

export function AbilityFields({ details, onChange }: DetailsProps) {
  const { t } = useTranslation();
  return (
    <div className="ability-fields">
      <CheckField
        label={t('model.setup.reasoning')}
        checked={details.reasoning}
        onChange={(reasoning) => onChange({ reasoning })}
      />
      <CheckField
        label={t('model.setup.images')}
        checked={details.images}
        onChange={(images) => onChange({ images })}
      />
    </div>
  );
}
