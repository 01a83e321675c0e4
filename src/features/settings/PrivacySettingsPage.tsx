/*
 * Shows one switch for personalised recommendations. Its local state starts from
 * personalRecommendation.isOn and drives what is drawn, while each change is also handed to
 * personalRecommendation.set, so the two move together while the page is open.
 */
import { useState } from 'react';
import { personalRecommendation } from '../../community/works/recommendTracker.ts';
import { MenuCard, MenuList } from '../../ui/MenuList.tsx';
import { AppPageFrame } from '../../ui/PageFrame.tsx';
import { SwitchRow } from '../../ui/SwitchRow.tsx';

export function PrivacySettingsPage() {
  const [isPersonal, setIsPersonal] = useState(personalRecommendation.isOn);
  const change = (isOn: boolean) => {
    setIsPersonal(isOn);
    personalRecommendation.set(isOn);
  };
  return (
    <AppPageFrame title="隐私设置">
      <MenuList>
        <MenuCard>
          <SwitchRow label="个性化内容推荐" isOn={isPersonal} onChange={change} />
        </MenuCard>
      </MenuList>
    </AppPageFrame>
  );
}
