/*
 * Lists the connected market sources and lets a person add one by address, add a recommended one
 * or remove one. Each of these changes takes the same path: it is sent to the backend, the address
 * field is emptied, and the parent's reload is awaited. The list belongs to the parent, so a row
 * appears or goes only when new props arrive.
 */
import { useState } from 'react';
import { getLocalBackend } from '../../../../backend/local-backend.ts';
import { useTranslate } from '../../../../i18n/language.tsx';
import { Button } from '../../../../ui/controls/button.tsx';
import { TextField } from '../../../../ui/controls/field.tsx';
import type { PageAction } from '../../page-action.ts';
import recommended from './recommended-markets.json' with { type: 'json' };

const RECOMMENDED: readonly { name: string; url: string }[] = recommended;

export interface MarketSourcesProps {
  sources: readonly string[];
  /**
   * Number of skills in the market, not of sources; the toggle button shows the number of sources
   * by itself.
   */
  count: number;
  action: PageAction;
  onChanged(): Promise<void>;
}

/** Where skills come from. */
export function MarketSources({ sources, count, action, onChanged }: MarketSourcesProps) {
  const t = useTranslate();
  // Matters only while there is at least one source, since without any the form is shown anyway.
  // Adding the first source while this is still false therefore folds the form away.
  const [isOpen, setOpen] = useState(false);
  const [address, setAddress] = useState('');
  // The action is the one of the whole tab, so an import or a sort that is running there disables
  // the buttons here too.
  const isBusy = action.busy !== '';
  const change = (wanted: { addIndexUrl: string } | { removeIndexUrl: string }) =>
    action.run('market', async () => {
      await getLocalBackend().skillMarketConfigure(wanted);
      // Reached only after the backend took the change, so a refused address stays in the field to
      // be corrected.
      setAddress('');
      await onChanged();
      return undefined;
    });
  // Enter in the field gets here without the button's disabled check, so blank input has to stop
  // here: '  ' trims to '' and nothing is sent.
  const add = () => address.trim() && void change({ addIndexUrl: address.trim() });
  return (
    <section className="catalog-section" aria-label={t('市场来源')}>
      {sources.length > 0 && (
        <div className="catalog-tools">
          <span>{t('{count} 个市场技能', { count })}</span>
          <Button
            size="s"
            look="quiet"
            aria-expanded={isOpen}
            actionId="catalog.skill.market-sources"
            onClick={() => setOpen(!isOpen)}
          >
            {t(isOpen ? '收起市场来源' : '添加或管理市场')} · {sources.length}
          </Button>
        </div>
      )}
      {(isOpen || sources.length === 0) && (
        <>
          <div className="catalog-tools market-address">
            <TextField
              label="市场地址"
              hideLabel
              required
              placeholder="HTTPS 技能目录或公开 GitHub 仓库"
              value={address}
              actionId="catalog.skill.market-url"
              onEnter={add}
              onValueChange={setAddress}
            />
            <Button disabled={isBusy || !address.trim()} actionId="catalog.skill.market-save" onClick={add}>
              {t(action.busy === 'market' ? '处理中…' : '添加市场')}
            </Button>
          </div>
          {RECOMMENDED.length > 0 && (
            <section className="catalog-tools" aria-label={t('推荐设计市场')}>
              <small>{t('推荐设计市场')}</small>
              {RECOMMENDED.map(({ name, url }) => (
                <Button
                  key={url}
                  size="s"
                  disabled={isBusy || sources.includes(url)}
                  onClick={() => void change({ addIndexUrl: url })}
                >
                  {name}
                  {sources.includes(url) && ` · ${t('已连接')}`}
                </Button>
              ))}
            </section>
          )}
          <ul className="catalog-rows">
            {sources.map((source) => (
              <li key={source}>
                <span>{source}</span>
                <Button
                  size="s"
                  disabled={isBusy}
                  aria-label={`${t('移除市场')} ${source}`}
                  onClick={() => void change({ removeIndexUrl: source })}
                >
                  {t('移除市场')}
                </Button>
              </li>
            ))}
          </ul>
        </>
      )}
    </section>
  );
}
