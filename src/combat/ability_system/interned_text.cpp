#include "combat/ability_system/interned_text.h"

#include <memory>
#include <utility>
#include <vector>

namespace game {

// A hash table whose entries are its own links. Every link update drops and remakes hundreds of long keys, so
// an entry remembers its hash, and dropped ones are used again with the memory of their text.
struct InternedText::Table {
    struct Entry : Shared {
        std::size_t hash = 0;
        std::unique_ptr<Entry> next;
    };
    using Link = std::unique_ptr<Entry>;
    static constexpr std::size_t kFirstBucketCount = 4096, kMostSpares = 1024;

    // A power of two, and at least twice the count.
    std::vector<Link> buckets = std::vector<Link>(kFirstBucketCount);
    std::vector<Link> spares;
    std::size_t count = 0;

    // With its room set aside, dropping a text can't fail.
    Table() { spares.reserve(kMostSpares); }

    // It is never destroyed, as statics hold texts too.
    static Table& Get() {
        static Table* const table = new Table;
        return *table;
    }

    Link& BucketOf(std::size_t hash) { return buckets[hash & (buckets.size() - 1)]; }

    Entry& Insert(Link entry) {
        Link& bucket = BucketOf(entry->hash);
        entry->next = std::move(bucket);
        bucket = std::move(entry);
        return *bucket;
    }

    static Link Unlink(Link& link) {
        Link entry = std::move(link);
        link = std::move(entry->next);
        return entry;
    }

    void Grow() {
        for (Link& bucket : std::exchange(buckets, std::vector<Link>(2 * buckets.size())))
            while (bucket) Insert(Unlink(bucket));
    }

    Entry& FindOrAdd(std::string_view text) {
        const std::size_t hash = std::hash<std::string_view>{}(text);
        for (Entry* entry = BucketOf(hash).get(); entry; entry = entry->next.get())
            if (entry->hash == hash && entry->text == text) return *entry;
        if (2 * count >= buckets.size()) Grow();
        if (spares.empty()) spares.push_back(std::make_unique<Entry>());
        Link entry = std::move(spares.back());
        spares.pop_back();
        entry->text = text;
        entry->hash = hash;
        ++count;
        return Insert(std::move(entry));
    }

    void Remove(const Entry& entry) {
        Link* link = &BucketOf(entry.hash);
        while (link->get() != &entry) link = &(*link)->next;
        Link removed = Unlink(*link);
        --count;
        if (spares.size() < kMostSpares) spares.push_back(std::move(removed));
    }
};

InternedText::InternedText(std::string_view text) : text_(&Table::Get().FindOrAdd(text)) {
    ++text_->holders;
}

void InternedText::Release(Shared* text) noexcept {
    Table::Get().Remove(static_cast<Table::Entry&>(*text));
}

std::size_t InternedText::Count() {
    return Table::Get().count;
}

const std::string& InternedText::Text() const {
    static const std::string empty;
    return text_ ? text_->text : empty;
}

std::strong_ordering InternedText::operator<=>(const InternedText& other) const {
    if (text_ == other.text_) return std::strong_ordering::equal;
    if (!text_) return std::strong_ordering::less;
    if (!other.text_) return std::strong_ordering::greater;
    return text_->text.compare(other.text_->text) <=> 0;
}

}  // namespace game
