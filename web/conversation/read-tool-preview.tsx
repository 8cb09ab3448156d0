import { useTranslation } from '../i18n/use-translation.ts';
import { filePreviewUrl } from '../runtime/addresses.ts';
import { versionedUrl } from '../runtime/file-versions.ts';
import { classifyFile } from '../shared/files.ts';
import { Icon } from '../shared/icon.tsx';
import { useFileVersion } from '../shared/use-file-version.ts';
import { baseName } from './tool-text.ts';
import { useFileOpener } from './use-file-opener.tsx';

/** Opens the file that a tool call has read. */
export function ReadToolPreview({ sessionId, path }: { sessionId: string; path: string }) {
  const { t } = useTranslation();
  const { open, card } = useFileOpener(sessionId);
  const name = baseName(path);
  const { preview, icon, label } = classifyFile({ name, path, isDirectory: false });
  const picture = filePreviewUrl(sessionId, path);
  const version = useFileVersion(picture, preview === 'image');
  if (!preview) {
    return (
      <p className="read-preview note">
        <Icon name={icon} />
        {t('conversation.tool.previewUnsupported', { name })}
      </p>
    );
  }
  return (
    <>
      <button
        type="button"
        className="read-preview"
        title={t('conversation.tool.preview', { name })}
        onClick={() => open({ name, path })}
      >
        {preview === 'image' ? (
          <img
            loading="lazy"
            src={version === undefined ? undefined : versionedUrl(picture, version)}
            alt={t('conversation.tool.imageAlt', { name })}
          />
        ) : (
          <>
            <Icon name={icon} />
            {t('conversation.tool.previewRead', { type: label, name })}
          </>
        )}
      </button>
      {card}
    </>
  );
}
