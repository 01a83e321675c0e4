import { MdOutlineSettings, MdSettings } from 'react-icons/md';
import { AppLogger } from '../../../core/log.ts';
import { container } from '../../../core/state.ts';
import { FloatingPanel } from '../../../ui/FloatingPanel.tsx';
import { useValue } from '../../../ui/hooks.ts';
import { SwitchRow } from '../../../ui/SwitchRow.tsx';
import { RoundButton } from '../../controls/ToolCapsule.tsx';
import { useDrawing, useSettings, type DeskTool, type PanelFrame, type SettingsEntry } from '../tool.ts';
import styles from './SettingsTool.module.css';

/** Lists the settings and actions that the tools offer for the whole canvas. */
export const settingsTool: DeskTool = { name: 'settings', Button, isSeparate: true, Panel };

function Button() {
  const { toolbox } = useDrawing();
  const isOpen = useValue(toolbox).panels.open.includes('settings');
  return (
    <RoundButton
      label="设置"
      isOn={isOpen}
      onTap={() => container.controller(toolbox).togglePanel('settings')}
    >
      {isOpen ? <MdSettings /> : <MdOutlineSettings />}
    </RoundButton>
  );
}

const groups = ['设置', '导出'] as const;

function Panel(frame: PanelFrame) {
  const drawing = useDrawing();
  const settings = useSettings();
  return (
    <FloatingPanel {...frame} title="画布" width={240}>
      <div className={styles.settings}>
        {groups.map((group) => {
          const entries = settings.filter((entry) => entry.group === group);
          return (
            entries.length > 0 && (
              <section key={group} aria-label={group}>
                <h3>{group}</h3>
                {entries.map((entry) => (
                  <Row
                    key={entry.label}
                    entry={entry}
                    onTap={() => {
                      AppLogger.debug(`[SettingsPanelItem] tap label=${entry.label}`);
                      if (!entry.useIsOn) frame.onClose();
                      entry.act(drawing);
                    }}
                  />
                ))}
              </section>
            )
          );
        })}
      </div>
    </FloatingPanel>
  );
}

function Row({ entry, onTap }: { readonly entry: SettingsEntry; readonly onTap: () => void }) {
  const { label, useIsOn = noSwitch } = entry;
  const isOn = useIsOn();
  return isOn === undefined ? (
    <button onClick={onTap}>{label}</button>
  ) : (
    <SwitchRow label={label} isOn={isOn} onChange={onTap} />
  );
}

const noSwitch = () => undefined;
