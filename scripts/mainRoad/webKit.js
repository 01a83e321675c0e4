import GLib from 'gi://GLib';
import Gtk from 'gi://Gtk?version=3.0';
import WebKit from 'gi://WebKit2?version=4.1';

/*
 * A minimal WebKit browser, run by GJS. The one that comes with WebKitWebDriver only opens private windows under
 * automation, and those can't store files. Arguments: profile folder, window width and height, features to enable.
 */
const [folder, width, height, ...wanted] = ARGV;
Gtk.init(null);

const settings = new WebKit.Settings();
const features = WebKit.Settings.get_all_features();
for (let i = 0; i < features.get_length(); i += 1) {
  const feature = features.get(i);
  if (wanted.includes(feature.get_identifier())) settings.set_feature_enabled(feature, true);
}

const context = new WebKit.WebContext({
  website_data_manager: new WebKit.WebsiteDataManager({
    base_data_directory: `${folder}/data`,
    base_cache_directory: `${folder}/cache`,
  }),
});
context.set_automation_allowed(true);
context.connect('automation-started', (_, session) => {
  session.connect('create-web-view', () => {
    const view = new WebKit.WebView({ web_context: context, settings, is_controlled_by_automation: true });
    const window = new Gtk.Window({ default_width: Number(width), default_height: Number(height) });
    window.add(view);
    window.show_all();
    return view;
  });
});
GLib.MainLoop.new(null, false).run();
