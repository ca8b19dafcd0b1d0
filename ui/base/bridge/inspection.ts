/*
 * Describes the page as plain data: its address, its visible text and the elements that can be
 * acted on. One test for hidden elements is made for each snapshot and shared by the walk through
 * the text and the choice of elements, so both agree on what is visible. Each chosen element comes
 * with a selector by which a later action can find it again.
 */
import type {
  UIElementSnapshot,
  UIStateSnapshot,
} from '../../../sdk/contracts/system/host-shell-shape';
import { isDisabled, isStyledHidden, isTextField } from './elements';

/**
 * A `tabindex` of -1 does not count, as it makes an element focusable by script but not by the Tab
 * key.
 */
const INTERACTIVE =
  'button, a, input, textarea, select, [role="button"], [onclick], [tabindex]:not([tabindex="-1"])';
const UNREAD_TAGS = ['script', 'style', 'noscript'];
const MAX_ELEMENT_TEXT_LENGTH = 100;

type HiddenTest = (element: Element | null) => boolean;

/** The text of the page that a user would see, and the elements that they could act on. */
export function getUIState({ includeRects = false } = {}): UIStateSnapshot {
  // The route is the hash without its `#`, so `#/notes` gives `/notes`. Without a hash it is the
  // path, and a bare `/` counts as no route.
  const { href, hash, pathname } = location;
  const isHidden = hiddenTest();
  return {
    url: href,
    title: document.title,
    route: hash.slice(1) || (pathname === '/' ? '' : pathname) || undefined,
    text: visibleText(isHidden),
    elements: [...document.querySelectorAll(INTERACTIVE)]
      .filter((element) => !isHidden(element))
      .map((element) => describe(element, includeRects)),
  };
}

/** Makes a test for one inspection, which reads the style of each ancestor once. */
function hiddenTest(): HiddenTest {
  // Must not outlive the snapshot, because styles may have changed by the next one.
  const verdictsByElement = new Map<Element, boolean>();
  return function isHidden(element): boolean {
    // The climb through the ancestors ends at the body, which itself counts as visible.
    if (!element || element === document.body) return false;
    const verdict =
      verdictsByElement.get(element) ??
      (isHidden(element.parentElement) || isStyledHidden(element));
    verdictsByElement.set(element, verdict);
    return verdict;
  };
}

function visibleText(isHidden: HiddenTest): string {
  const texts: string[] = [];
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const parent = node.parentElement;
    const text = node.textContent?.trim();
    // Asks about visibility last, since that may have to read the styles of many ancestors.
    if (text && !UNREAD_TAGS.includes(parent?.localName ?? '') && !isHidden(parent))
      texts.push(text);
  }
  return texts.join(' ');
}

function describe(element: Element, includeRect: boolean): UIElementSnapshot {
  // biome-ignore lint/performance/useDomNodeTextContent: hidden parts are not to be read
  const rendered = element instanceof HTMLElement ? element.innerText : element.textContent;
  // An empty text falls through as well, so a button with only an icon is known by its label or
  // else its title.
  const text =
    rendered?.trim() || element.getAttribute('aria-label') || element.getAttribute('title');
  const href = element instanceof HTMLAnchorElement && element.href;
  // Spreading `false`, `null` or an empty text adds nothing, so a part that does not apply has no
  // key at all.
  return {
    tag: element.tagName.toLowerCase(),
    selector: selectorOf(element),
    ...(text && { text: text.slice(0, MAX_ELEMENT_TEXT_LENGTH) }),
    ...fieldStateOf(element),
    ...(href && { href }),
    ...(isDisabled(element) && { disabled: true }),
    ...(includeRect && { rect: rectOf(element) }),
  };
}

function fieldStateOf(element: Element): Pick<UIElementSnapshot, 'type' | 'value' | 'placeholder'> {
  if (element instanceof HTMLSelectElement) return { type: 'select', value: element.value };
  if (!isTextField(element)) return {};
  const { type, value, placeholder } = element;
  // A password field shows its type but not what was typed into it.
  return { type, ...(type !== 'password' && { value }), ...(placeholder && { placeholder }) };
}

/**
 * Measured from the corner of the visible window, so the numbers change when the page scrolls.
 */
function rectOf(element: Element): NonNullable<UIElementSnapshot['rect']> {
  const { x, y, width, height } = element.getBoundingClientRect();
  const { round } = Math;
  return { x: round(x), y: round(y), width: round(width), height: round(height) };
}

function selectorOf(element: Element): string {
  // From the attribute: a form's `id` may be its field of that name.
  const id = element.getAttribute('id');
  // Escaped, since an id such as `1a` is valid in the page but not as it stands in a selector.
  if (id) return `#${CSS.escape(id)}`;
  const steps: string[] = [];
  for (
    let step: Element | null = element;
    step && step !== document.body;
    step = step.parentElement
  ) {
    // The climb goes outwards, so each step is put in front of those already found.
    steps.unshift(stepOf(step));
  }
  return ['body', ...steps].join(' > ');
}

function stepOf(element: Element): string {
  const { tagName, className, parentElement } = element;
  // The class name of vector graphics is an object and not a string, and is left out. Of the
  // others, the first two that do not begin with `_` are taken.
  const classes = (typeof className === 'string' ? className.split(/\s+/) : [])
    .filter((name) => name && !name.startsWith('_'))
    .slice(0, 2)
    .map((name) => `.${CSS.escape(name)}`);
  // `:nth-of-type` counts siblings of the same tag from 1, whatever their classes: the second of
  // three buttons becomes `button:nth-of-type(2)`, and an only one needs no position.
  const alike = [...(parentElement?.children ?? [])].filter((child) => child.tagName === tagName);
  const position = alike.length > 1 ? `:nth-of-type(${alike.indexOf(element) + 1})` : '';
  return `${tagName.toLowerCase()}${classes.join('')}${position}`;
}
