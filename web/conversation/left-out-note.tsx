/*
 * Lists the texts that were refused, at most MOST_SHOWN of them, each with its source, its tool if
 * there is one and a quotation, and then counts the remainder.
 */
import type { LeftOutText } from '../../contracts/run-feedback.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { toolLabel } from './tool-text.ts';

/**
 * With five texts, three are listed and the closing line is given a count of 2. With exactly
 * three, that line isn't drawn.
 */
const MOST_SHOWN = 3;

/** Says which texts the model is no longer sent, because the filter of its service refused them. */
export function LeftOutNote({ texts }: { texts: readonly LeftOutText[] }) {
  const { t } = useTranslation();
  return (
    <div className="outcome left-out" role="status">
      <strong>{t('conversation.leftOut')}</strong>
      <ul>
        {texts.slice(0, MOST_SHOWN).map(({ source, tool, text }, index) => (
          <li key={index}>
            {t(`conversation.leftOut.${source}`)}
            {tool && ` · ${t(toolLabel(tool))}`}
            {t('common.colon')}
            {text ? <q>{text}</q> : t('conversation.leftOut.picture')}
          </li>
        ))}
      </ul>
      {texts.length > MOST_SHOWN && <p>{t('conversation.leftOut.more', { count: texts.length - MOST_SHOWN })}</p>}
      <p>{t('conversation.leftOut.help')}</p>
    </div>
  );
}
