import { i18n } from '../i18n/i18n.ts';

/**
 * Replaces images from other servers by buttons. Loading such an image tells its server who reads the text and when,
 * and its address could leak what the author of the text has read. So each one loads only when the user asks for it.
 */
export function holdForeignPictures(content: DocumentFragment): void {
  for (const image of content.querySelectorAll('img')) {
    const address = image.getAttribute('src') ?? '';
    if (/^data:/i.test(address) || new URL(address, location.origin).origin === location.origin) continue;
    const button = document.createElement('button');
    button.type = 'button';
    button.className = 'foreign-picture';
    button.dataset.picture = address;
    button.textContent = i18n.t('document.foreignPicture', { name: image.alt || new URL(address).host });
    button.title = address;
    image.replaceWith(button);
  }
}

/** Shows the image in place of the button that was pressed. Returns false if it was some other element. */
export function showHeldPicture(pressed: EventTarget): boolean {
  const held = pressed instanceof Element ? pressed.closest<HTMLElement>('[data-picture]') : null;
  if (!held) return false;
  const picture = new Image();
  picture.className = 'inline-image';
  picture.alt = held.textContent;
  picture.referrerPolicy = 'no-referrer';
  picture.src = held.dataset.picture ?? '';
  held.replaceWith(picture);
  return true;
}
