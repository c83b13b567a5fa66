// Finds the copies of reference groups.
//
// Each free prim that equals the first member of a group gives an offset. The other members are then sought at their
// own places plus that offset. Each norm has a list of its free prims, sorted by x and y, so that both steps look only
// at prims of the right kind, and the second is a binary search.
#define MAT_MODULE "mat/mat_sort"
#include <numeric>
#include <span>

#include "analysis/sort/sort.h"

namespace {

constexpr char IDENTIFY_TEXT[] = "@$@#mat_sort@$@#GENERAL@$@#645@$@#Sort/Identify";
constexpr int32_t NONE = -1;

using list_t = mat_vector<int32_t>;
using place_t = std::pair<int64_t, int64_t>;  // An x and a y, which compare in the order of the lists.

class matcher_t {
public:
    matcher_t(mat_vector<mat__sort_prim_t> &sorted, const mat_vector<mat__sort_norm_t> &all_norms,
              const mat_sort_rules_t &given)
        : prims(sorted), norms(all_norms), rules(given), free_prims(norms.size()), norms_by_dx(norms.size()) {
        for (int32_t i = 0; i < std::ssize(prims); ++i) {
            if (prims[i].key == MAT_SORT_NO_KEY && !prims[i].is_taken) free_prims[prims[i].norm].push_back(i);
        }
        std::iota(norms_by_dx.begin(), norms_by_dx.end(), 0);
        std::ranges::sort(norms_by_dx, {}, [&](int32_t norm) { return std::pair(norms[norm].dx, norm); });
    }

    mat_sort_copies_t copies_of(std::span<const mat__sort_prim_t> group, int64_t &largest_key) {
        member_norms.clear();
        for (const mat__sort_prim_t &member : group)
            member_norms.push_back(norms_equal_to(member.norm));

        mat_sort_copies_t copies;
        for (const int32_t anchor : free_prims_of(member_norms.front())) {
            if (prims[anchor].is_taken || !take_copy(group, anchor)) continue;
            std::ranges::sort(members);
            copies.push_back({static_cast<uint32_t>(++largest_key), anchor, members});
        }
        std::ranges::sort(copies, {}, [](const mat_sort_copy_t &copy) { return copy.members.front(); });
        return copies;
    }

private:
    list_t norms_equal_to(int32_t number) const {
        const int32_t tolerance = rules.norm_tolerance;
        if (tolerance == 0) return {number};

        const mat__sort_norm_t &norm = norms[number];
        list_t equal;
        auto other =
            std::ranges::lower_bound(norms_by_dx, norm.dx - tolerance, {}, [&](int32_t n) { return norms[n].dx; });
        for (; other != norms_by_dx.end() && norms[*other].dx <= norm.dx + tolerance; ++other) {
            if (mat_sort_compare_norms(norms[*other], norm, tolerance) == 0) equal.push_back(*other);
        }
        return equal;
    }

    // Taken prims leave the lists here, so that later groups do not pass over them again.
    list_t free_prims_of(const list_t &wanted_norms) {
        list_t all;
        for (const int32_t norm : wanted_norms) {
            std::erase_if(free_prims[norm], [&](int32_t i) { return prims[i].is_taken; });
            all.insert(all.end(), free_prims[norm].begin(), free_prims[norm].end());
        }
        if (wanted_norms.size() > 1) std::ranges::sort(all);
        return all;
    }

    // Calls visit(prim) for each entry of a list that lies within the tolerance of a place. Within one x, the entries
    // that are too low or too high are skipped by a search.
    template <class Visit>
    void each_near(const list_t &list, const place_t &place, Visit &&visit) const {
        const int64_t reach = rules.place_tolerance, bottom = place.second - reach, top = place.second + reach;
        const auto place_of = [&](int32_t i) { return place_t{prims[i].at.x, prims[i].at.y}; };
        const auto first_from = [&](auto begin, const place_t &from) {
            return std::ranges::lower_bound(begin, list.end(), from, {}, place_of);
        };
        auto entry = first_from(list.begin(), {place.first - reach, bottom});
        while (entry != list.end() && prims[*entry].at.x <= place.first + reach) {
            const auto [x, y] = place_of(*entry);
            if (y < bottom)
                entry = first_from(entry, {x, bottom});
            else if (y > top)
                entry = first_from(entry, {x + 1, bottom});
            else
                visit(*entry++);
        }
    }

    bool is_id_allowed(int64_t shift, int64_t anchor_shift, size_t group_size) const {
        if (rules.mode == MAT_SORT_MODE_ANY_ID) return true;
        return rules.mode == MAT_SORT_MODE_SHIFTED_ID &&
               (group_size == 2 ? std::abs(shift) : shift) == std::abs(anchor_shift);
    }

    // The free prim that is nearest to the expected place of member k, or NONE.
    int32_t match_of(std::span<const mat__sort_prim_t> group, size_t k, const mat__sort_prim_t &anchor) const {
        const mat__sort_prim_t &member = group[k], &first = group.front();
        const place_t expected = {int64_t{member.at.x} + anchor.at.x - first.at.x,
                                  int64_t{member.at.y} + anchor.at.y - first.at.y};
        std::pair<int64_t, int32_t> nearest = {INT64_MAX, NONE};
        for (const int32_t norm : member_norms[k]) {
            each_near(free_prims[norm], expected, [&](int32_t i) {
                const mat__sort_prim_t &prim = prims[i];
                if (prim.is_taken) return;
                if (!is_id_allowed(int64_t{prim.id} - member.id, int64_t{anchor.id} - first.id, group.size())) return;
                nearest = std::min(nearest,
                                   {std::abs(prim.at.x - expected.first) + std::abs(prim.at.y - expected.second), i});
            });
        }
        return nearest.second;
    }

    // Takes a prim for each member into `members`, or takes none.
    bool take_copy(std::span<const mat__sort_prim_t> group, int32_t anchor) {
        members.clear();
        for (size_t k = 0; k < group.size(); ++k) {
            const int32_t match = k == 0 ? anchor : match_of(group, k, prims[anchor]);
            if (match == NONE) {
                for (const int32_t i : members)
                    prims[i].is_taken = false;
                return false;
            }
            prims[match].is_taken = true;
            members.push_back(match);
        }
        return true;
    }

    mat_vector<mat__sort_prim_t> &prims;
    const mat_vector<mat__sort_norm_t> &norms;
    const mat_sort_rules_t &rules;
    mat_vector<list_t> free_prims;  // For each norm. A list may still hold prims that were taken since.
    list_t norms_by_dx;
    mat_vector<list_t> member_norms;  // For each member of the present group, the norms that equal its own.
    list_t members;
};

}  // namespace

int32_t mat_sort_find_copies(mat_vector<mat__sort_prim_t> &prims, const mat_vector<mat__sort_norm_t> &norms,
                             const mat_sort_rules_t &rules, int64_t &largest_key,
                             mat_vector<mat_sort_copies_t> &found) {
    mat_sort_progress_t progress(IDENTIFY_TEXT);
    TRY(progress.open(std::ssize(prims)));

    matcher_t matcher(prims, norms, rules);
    mat_vector<mat__sort_prim_t> group;
    for (size_t i = 0; i < prims.size() && prims[i].key != MAT_SORT_NO_KEY;) {
        group.clear();
        for (const int32_t key = prims[i].key; i < prims.size() && prims[i].key == key; ++i) {
            if (!std::exchange(prims[i].is_taken, true)) group.push_back(prims[i]);
        }
        if (group.empty()) continue;
        found.push_back(matcher.copies_of(group, largest_key));
        TRY(progress.count(group.size() * (1 + found.back().size())));
    }
    return progress.close();
}
