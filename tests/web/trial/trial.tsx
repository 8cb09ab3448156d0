import { type ComponentType, useEffect, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { LocaleProvider } from '../../../web/i18n/locale-provider.tsx';
import { useTranslation } from '../../../web/i18n/use-translation.ts';
import { Button, IconButton } from '../../../web/shared/button.tsx';
import { ErrorBoundary } from '../../../web/shared/error-boundary.tsx';
import { ListboxSelect } from '../../../web/shared/listbox-select.tsx';
import { ConfirmationDialog, ModalDialog } from '../../../web/shared/modal-dialog.tsx';

/** Shows one piece of the workbench alone: `?piece=controls&theme=dark&language=en-US`. */
const PIECES: Record<string, ComponentType> = {
  controls: Controls,
  select: Select,
  confirmation: Confirmation,
  failure: Failure,
};

const query = new URLSearchParams(location.search);
document.documentElement.dataset.theme = query.get('theme') ?? 'sand';
localStorage.setItem('brelk-locale', query.get('language') ?? 'zh-CN');

const Piece = PIECES[query.get('piece') ?? 'controls'] ?? Controls;
const root = document.getElementById('root');
if (root) {
  createRoot(root).render(
    <LocaleProvider>
      <main>
        <Piece />
      </main>
    </LocaleProvider>,
  );
}

const MODELS = [
  { value: 'local/a', label: 'Model 32B', metadata: 'local/model-32b · 128K context · 思考' },
  {
    value: 'local/b',
    label: 'A model with a name that is a good deal longer than anybody would wish for',
    metadata: 'x',
  },
  ...Array.from({ length: 14 }, (_, index) => ({ value: `m${index}`, label: `Model ${index}` })),
];

function Controls() {
  const [model, setModel] = useState('m3');
  const { t } = useTranslation();
  return (
    <section>
      <div className="row">
        <Button>{t('common.save')}</Button>
        <Button variant="outline">{t('sessions.addModel')}</Button>
        <Button variant="quiet">{t('common.cancel')}</Button>
        <Button variant="danger">{t('workspaceFlow.confirmDelete')}</Button>
        <Button disabled>{t('common.saving')}</Button>
        <IconButton icon="refresh" label={t('sessions.refresh')} />
        <IconButton icon="map" label={t('canvas.toggle')} aria-pressed={true} />
        <span className="beacon" />
      </div>
      <input className="text-field" placeholder={t('sessions.searchPlaceholder')} />
      <ListboxSelect label={t('sessions.model')} value={model} options={MODELS} onChange={setModel} />
      <p className="alert">{t('app.error.loadSnapshot')}</p>
      <p className="note">{t('settings.languageHelp')}</p>
    </section>
  );
}

function Select() {
  const [model, setModel] = useState('m5');
  const { t } = useTranslation();
  useEffect(() => document.querySelector<HTMLElement>('[aria-haspopup]')?.click(), []);
  return (
    <ModalDialog
      defaultOpen
      title={t('model.dialog.title')}
      footer={
        <>
          <Button variant="quiet">{t('common.cancel')}</Button>
          <Button>{t('common.save')}</Button>
        </>
      }
    >
      <ListboxSelect portal autoFocus label={t('sessions.model')} value={model} options={MODELS} onChange={setModel} />
      <ListboxSelect
        compact
        portal
        label={t('model.dialog.thinkingLevel')}
        value=""
        placeholder={t('model.dialog.selectThinking')}
        options={MODELS}
        onChange={setModel}
      />
      <p className="alert">{t('model.error.list')}</p>
    </ModalDialog>
  );
}

function Confirmation() {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(true);
  return (
    <ConfirmationDialog
      open={isOpen}
      onOpenChange={setOpen}
      onConfirm={() => undefined}
      title={t('workspaceFlow.deleteWorkspace')}
      description={t('workspaceFlow.deleteWorkspaceCopy', { name: '解放路改善 2026 年第三轮方案比选与交通影响评价' })}
      confirmLabel={t('workspaceFlow.confirmDelete')}
    >
      <code>/home/someone/a-folder-with-a-long-name/another-folder-with-a-long-name/工作区/解放路改善</code>
    </ConfirmationDialog>
  );
}

function Failure() {
  return (
    <ErrorBoundary>
      <Broken />
    </ErrorBoundary>
  );
}

function Broken(): never {
  throw new Error('Failed to fetch dynamically imported module: /assets/map-Cw3x.js');
}
