import { i18n } from '../i18n/i18n.ts';

/**
 * Pictures that a text names on other servers. Fetching one tells that server who reads the text and when, and its address can
 * carry off what the text's author has read: each comes only when the user asks for it.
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

/** Puts the picture in the place of the button that was pressed; gives false when it was none of these. */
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
