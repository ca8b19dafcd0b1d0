/*
 * Shows one persistent variable for editing. The loader opens the row's document by its id and
 * hands it to the editor. Name, scope, secrecy and description are each bound to an observable
 * from `doc.qs`, while the value's component gets the whole document, since it also needs the ids
 * for copying. The save button in the header works on that same document, so it covers the edits
 * of these fields.
 */
import type { PersistentVarScope } from '../../../sdk/data/settings/names';
import {
  type PersistentVarRow,
  PersistentVars,
} from '../../../sdk/data/settings/persistent-vars-table';
import type { Observable } from '../../../sdk/events/observable';
import type { EditableDoc } from '../../../sdk/orm/table/editable-doc';
import { getIconClassName } from '../../../sdk/orm/table/table';
import { camelCaseToSpaces } from '../../../sdk/util/text';
import { useObservable } from '../../base/hooks/use-observable';
import { Checkbox } from '../../components/checkbox';
import { ChoiceMenu } from '../../components/choice-menu';
import { SaveButton } from '../../components/save-button';
import { ScreenTabBody, Tabs } from '../../components/tabs';
import { openDoc } from '../records/open-doc';
import { DescriptionField, NameField, RecordHeader } from '../records/record-fields';
import { RecordLoader } from '../records/record-loader';
import { VariableValue } from './variable-value';

const NAME_HINT = 'Variable name';
/**
 * `as const` keeps the ids as the literals `device` and `user` instead of widening them to
 * `string`.
 */
const SCOPE_CHOICES = [
  { id: 'device', name: 'Device' },
  { id: 'user', name: 'User' },
] as const;

/**
 * The `key` makes React build the loader anew for another id, so no state of the variable shown
 * before is carried over.
 */
export function VariableDetails({ persistentVarId }: { persistentVarId: string }) {
  return (
    <RecordLoader
      key={persistentVarId}
      load={() => openDoc(PersistentVars(), persistentVarId)}
      titleOf={({ name }) => name || 'Variable'}
      notFoundText="Variable not found"
      list={{ route: 'variables', label: 'Variables' }}
    >
      {(doc) => <VariableEditor doc={doc} />}
    </RecordLoader>
  );
}

function VariableEditor({ doc }: { doc: EditableDoc<PersistentVarRow> }) {
  const info = (
    <div className="vstack gap-3 p-1">
      <NameField name={doc.qs.name} hint={NAME_HINT} />
      <div className="d-flex align-items-center gap-4">
        <ScopeChoice scope={doc.qs.scope} />
        {/* biome-ignore lint/a11y/noLabelWithoutControl: `Checkbox` is its control */}
        <label className="d-flex align-items-center gap-2 small fw-semibold">
          Is Secret:
          <Checkbox
            className="form-check-input fs-6 mt-0"
            checked={doc.qs.isSecret}
            disabled={!doc.userCreated} // a program's own variable would hold the encrypted text
          />
        </label>
      </div>
      <VariableValue doc={doc} />
      <DescriptionField description={doc.qs.description} />
    </div>
  );

  return (
    <>
      <RecordHeader icon={getIconClassName(doc.table)} name={doc.qs.name} hint={NAME_HINT}>
        <SaveButton doc={doc} />
      </RecordHeader>
      <Tabs tabs={[{ name: 'Info', content: <ScreenTabBody>{info}</ScreenTabBody> }]} />
    </>
  );
}

function ScopeChoice({ scope }: { scope: Observable<PersistentVarScope> }) {
  // `choose` writes into the document's own observable, so the component keeps no copy of the
  // scope.
  const [current, choose] = useObservable(scope);
  // A group's variable shows its scope as plain text. The menu offers no `group`, so a variable
  // can be moved neither out of that scope nor into it here.
  if (current === 'group') return <span>Scope: Group</span>;
  return (
    <ChoiceMenu
      text={`Scope: ${camelCaseToSpaces(current)}`}
      choices={SCOPE_CHOICES}
      chosenId={current}
      onChoose={choose}
    />
  );
}
