/**
 * Holds the typeahead's rules as one string and puts them into the document's head on demand. The
 * id on the style element is the only record that they are there, so several controls can ask for
 * them and share one element.
 */
const STYLE_ID = 'typeahead-styles';

// The framework's own properties give both themes their colours.
const STYLES = `
.typeahead { position: relative; }
.typeahead-box {
  display: flex; flex-wrap: wrap; align-items: center; gap: 4px;
  min-height: 38px; padding: 4px 12px; cursor: text;
  border: 1px solid var(--bs-border-color); border-radius: var(--bs-border-radius);
  background: var(--orvel-surface-bg, var(--bs-body-bg));
}
.typeahead-box:focus-within {
  border-color: #86b7fe; box-shadow: 0 0 0 0.25rem var(--bs-focus-ring-color);
}
.typeahead-box > .badge { display: inline-flex; align-items: center; gap: 6px; max-width: 100%; }
.typeahead-box .btn-close { font-size: 0.7em; }
.typeahead .typeahead-box > input.typeahead-input {
  flex: 1; width: auto; min-width: 120px; padding: 2px 0;
  border: 0; outline: 0; background: none !important; box-shadow: none;
}
.typeahead > .dropdown-menu {
  top: calc(100% + 4px); z-index: 1000; width: 100%; max-height: 300px; overflow-y: auto;
}
.typeahead-option { padding: 6px 12px; cursor: pointer; }
.typeahead-option:hover { background: var(--bs-tertiary-bg); }
.typeahead-option[aria-selected="true"] { background: rgba(var(--bs-link-color-rgb), 0.14); }
`;

/** Adds the control's look to the page, once. */
export function installTypeaheadStyles(): void {
  // A second control finds the first one's element and stops here.
  if (document.getElementById(STYLE_ID)) return;
  const style = Object.assign(document.createElement('style'), {
    id: STYLE_ID,
    textContent: STYLES,
  });
  // Nothing here takes the element out again, so the rules outlast the control that added them.
  document.head.append(style);
}
